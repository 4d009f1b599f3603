#pragma once
#include "core/identity.h"
#include "net/link_event.h"
#include "net/link_settings.h"

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>

#include <chrono>
#include <expected>
#include <memory>

namespace boost::asio {
class thread_pool;
}

namespace velmo {

namespace net {
class Link;
}

/// Why a request to the server has no answer.
struct RequestError {
    enum class Kind {
        Offline,  ///< there was no session, or it ended before the answer came
        TimedOut, ///< no answer within the request's time limit
        Server,   ///< the server refused
    };
    Kind kind;
    std::string code{}; ///< the server's word for its refusal, such as "rate"

    std::string message() const; ///< "offline", "timed out" or "server: CODE"
    bool operator==(const RequestError&) const = default;
};

/// The server's answer to a request: the whole frame.
using Reply = std::expected<json::Object, RequestError>;

/// An account's link to its server. Keeps one session alive from start() to stop(), connects again whenever
/// it is lost, and brings frames there and back.
///
/// Every function may be called from any thread at any time, and none waits for the network. Whoever awaits
/// something does so on the executor, whose context must live longer than the client. Destroying the client
/// stops it: whoever still waits for a reply gets Offline, and whoever waits for an event gets none.
class NetClient {
public:
    /// Connects nothing yet. The URL is the server's full WebSocket address.
    NetClient(boost::asio::any_io_executor executor, std::string url, Identity identity,
              LinkSettings settings = {});
    ~NetClient();
    NetClient(const NetClient&) = delete;
    NetClient& operator=(const NetClient&) = delete;

    /// Starting a running client changes nothing. A stopped one can be started again.
    void start();
    void stop();

    /// Takes the next event; none once the client is destroyed. Events wait in order until they are taken,
    /// also while the client is stopped. One coroutine at a time may wait here.
    [[nodiscard]] boost::asio::awaitable<std::optional<NetEvent>> next_event();
    /// Whether next_event() would return at once.
    bool has_event() const;

    LinkState link_state() const;
    /// As last reported in this session; none while there isn't any.
    std::optional<AccountLimits> limits() const;
    /// The server's challenge of this session, which proofs for call rooms sign again.
    std::optional<std::string> session_nonce() const;

    /// Sends a frame {"t":TYPE, ...} and waits for its answer. The frame takes its place in the order of
    /// sending before this returns; only the answer is left to await. While the link isn't online the answer
    /// is Offline.
    [[nodiscard]] boost::asio::awaitable<Reply> request(json::Object frame, std::chrono::milliseconds limit);

    /// Hands a sealed message to the server, with a limit of 15 seconds. KIND is "msg", "sync", "eph" or
    /// "call"; extras are further keys of the frame.
    [[nodiscard]] boost::asio::awaitable<Reply> send_envelope(std::string_view to, std::string_view kind,
                                                              ByteView sealed,
                                                              const json::Object& extras = {});

    /// Sends a frame that has no answer. It is dropped while the link isn't online.
    void send(const json::Object& frame);

    /// Whether others see this account as offline. Kept for later sessions.
    void set_invisible(bool invisible);
    /// The accounts whose presence the server reports. Kept for later sessions.
    void watch(std::vector<AccountId> accounts);
    /// Tells the server, together with others, that a message has arrived for good. Acknowledgements that
    /// weren't sent die with the session: what they were for comes again.
    void queue_ack(std::string mid);

private:
    const boost::asio::any_io_executor m_executor;
    const std::string m_url;
    const LinkSettings m_settings;
    const std::shared_ptr<net::Link> m_link; ///< outlives the client while somebody waits for a reply
    /// The connection has one for itself: a ping that goes and comes would wake several of the executor's.
    const std::unique_ptr<boost::asio::thread_pool> m_thread;
};

} // namespace velmo
