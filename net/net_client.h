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

/// Why a request to the server got no answer.
struct RequestError {
    enum class Kind {
        Offline,  ///< there was no session, or it ended before the answer arrived
        TimedOut, ///< no answer within the request's time limit
        Server,   ///< the server refused it
    };
    Kind kind;
    std::string code{}; ///< the server's reason for refusing, such as "rate"

    std::string message() const; ///< "offline", "timed out" or "server: CODE"
    bool operator==(const RequestError&) const = default;
};

/// The server's answer to a request: the whole frame.
using Reply = std::expected<json::Object, RequestError>;

/// An account's link to its server. Keeps a session alive from start() to stop(), reconnecting whenever it is
/// lost, and transports frames in both directions.
///
/// All functions can be called from any thread at any time, and none waits for the network. Coroutines that
/// wait here resume on the executor, whose context must outlive the client. Destroying the client stops it:
/// pending requests get Offline, and a pending next_event() returns nothing.
class NetClient {
public:
    /// Doesn't connect yet. The URL is the server's full WebSocket address.
    NetClient(boost::asio::any_io_executor executor, std::string url, Identity identity,
              LinkSettings settings = {});
    ~NetClient();
    NetClient(const NetClient&) = delete;
    NetClient& operator=(const NetClient&) = delete;

    /// Has no effect on a running client. A stopped one can be started again.
    void start();
    void stop();

    /// Waits for the next event; returns nothing once the client is destroyed. Events queue up in order until
    /// they are taken, even while the client is stopped. Only one coroutine at a time may wait here.
    [[nodiscard]] boost::asio::awaitable<std::optional<NetEvent>> next_event();
    /// Whether next_event() would return immediately.
    bool has_event() const;

    LinkState link_state() const;
    /// As last reported in this session; nothing while there is no session.
    std::optional<AccountLimits> limits() const;
    /// The server's challenge for this session, which proofs for call rooms sign as well.
    std::optional<std::string> session_nonce() const;

    /// Sends a frame {"t":TYPE, ...} and waits for its answer. The frame is queued before this function
    /// returns; only the answer is awaited. While the link isn't online, the answer is Offline.
    [[nodiscard]] boost::asio::awaitable<Reply> request(json::Object frame, std::chrono::milliseconds limit);

    /// Hands a sealed message to the server, with a limit of 15 seconds. `kind` is "msg", "sync", "eph" or
    /// "call"; `extras` are additional keys of the frame.
    [[nodiscard]] boost::asio::awaitable<Reply> send_envelope(std::string_view to, std::string_view kind,
                                                              ByteView sealed,
                                                              const json::Object& extras = {});

    /// Sends a frame that has no answer. It is dropped while the link isn't online.
    void send(const json::Object& frame);

    /// Sets whether others see this account as offline. Also applies to later sessions.
    void set_invisible(bool invisible);
    /// Sets the accounts whose presence the server reports. Also applies to later sessions.
    void watch(std::vector<AccountId> accounts);
    /// Tells the server, together with other acknowledgements, that a message has been stored. Any that
    /// couldn't be sent are lost with the session, and the server delivers those messages again.
    void queue_ack(std::string mid);

private:
    const boost::asio::any_io_executor m_executor;
    const std::string m_url;
    const LinkSettings m_settings;
    const std::shared_ptr<net::Link> m_link; ///< outlives the client while somebody waits for a reply
    /// The connection has its own thread: on the executor, each ping and its answer would wake several
    /// threads.
    const std::unique_ptr<boost::asio::thread_pool> m_thread;
};

} // namespace velmo
