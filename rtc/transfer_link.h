#pragma once
#include "net/queue.h"
#include "rtc/peer_link.h"
#include "rtc/signaling.h"
#include "rtc/transfer.h"

namespace velmo::rtc {

/// The connection to the other side of a transfer, which starts in the meeting's room and then uses one data
/// channel.
class TransferLink {
public:
    TransferLink(const boost::asio::any_io_executor& executor, Meeting meeting,
                 std::chrono::milliseconds patience);
    ~TransferLink();

    /// The next event on the channel: it opened, received a message, or has sent everything. Returns nothing
    /// if the transfer is over because the other side left, fell silent or sent more than was requested.
    boost::asio::awaitable<std::optional<PeerEvent>> next();
    bool has_next() const;

    void send_text(std::string text);
    void send(std::vector<Bytes> messages);
    /// The number of bytes that haven't been sent yet.
    std::size_t waiting() const;

private:
    using Event = std::variant<RoomEvent, PeerEvent>;
    /// Collects events from other threads. Ends the connection if somebody sends too much.
    class Inbox;

    bool follow(const RoomEvent& event);
    /// Whether next() should return this event; nothing if it ends the transfer.
    std::optional<bool> follow(const PeerEvent& event);
    void connect(const std::string& peer);

    const std::string m_server;
    const std::chrono::milliseconds m_patience;
    const std::shared_ptr<Inbox> m_inbox;
    Signaling m_signaling;
    std::optional<PeerLink> m_link;
    net::Clock::time_point m_heard = net::Clock::now();
};

} // namespace velmo::rtc
