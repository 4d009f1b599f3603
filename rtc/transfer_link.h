#pragma once
#include "net/queue.h"
#include "rtc/peer_link.h"
#include "rtc/signaling.h"
#include "rtc/transfer.h"

namespace velmo::rtc {

/// The way to the other side of a transfer: it begins in the meeting's room, and leads over one data channel.
class TransferLink {
public:
    TransferLink(const boost::asio::any_io_executor& executor, Meeting meeting,
                 std::chrono::milliseconds patience);
    ~TransferLink();

    /// What happens on the channel: it opens, brings a message, or has sent everything. None when the
    /// transfer is over, because the other side left, fell silent or sends more than anybody asked for.
    boost::asio::awaitable<std::optional<PeerEvent>> next();
    bool has_next() const;

    void send_text(std::string text);
    void send(std::vector<Bytes> messages);
    /// The bytes that aren't on their way yet.
    std::size_t waiting() const;

private:
    using Event = std::variant<RoomEvent, PeerEvent>;
    /// Brings events from wherever they happen. Cuts off whoever sends more than fits.
    class Inbox;

    bool follow(const RoomEvent& event);
    /// Whether the event is for next() to tell; none when it ends the transfer.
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
