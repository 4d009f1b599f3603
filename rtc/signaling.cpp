#include "rtc/signaling.h"

#include "core/log.h"
#include "net/queue.h"
#include "net/web_socket.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/strand.hpp>

namespace velmo::rtc {

using namespace net;

namespace {

constexpr auto log_target = "velmo_rtc::signaling";

} // namespace

std::string random_id() {
    std::string id;
    for (auto byte : random_bytes<8>())
        fmt::format_to(std::back_inserter(id), "{:02x}", byte);
    return id;
}

class Signaling::Session : public std::enable_shared_from_this<Session> {
public:
    Session(const asio::any_io_executor& executor, std::string url, Room room, std::string peer,
            Listener listener, JoinOptions options, LinkSettings settings)
        : m_strand(asio::make_strand(executor)), m_url(std::move(url)), m_room(std::move(room)),
          m_peer(std::move(peer)), m_listener(std::move(listener)), m_options(std::move(options)),
          m_settings(std::move(settings)), m_outgoing(m_strand) {}

    void start() {
        asio::post(m_strand, [self = shared_from_this()] {
            // A session that was given up ends by an exception, as all cancelled coroutines do.
            auto ended = [self](const std::exception_ptr& error) {
                if (error && !self->m_given_up)
                    std::rethrow_exception(error);
            };
            asio::co_spawn(self->m_strand, self->run(),
                           asio::bind_cancellation_slot(self->m_stop.slot(), ended));
        });
    }
    void give_up() {
        asio::post(m_strand, [self = shared_from_this()] {
            self->m_given_up = true;
            self->m_stop.emit(asio::cancellation_type::terminal);
        });
    }

    const Room& room() const { return m_room; }
    const std::string& peer() const { return m_peer; }
    /// An empty frame is the farewell.
    void send(std::string frame) { m_outgoing.push(std::move(frame)); }

private:
    asio::awaitable<void> run() {
        using namespace asio::experimental::awaitable_operators;
        m_listener(room_event::State{RoomState::Connecting}, 0);
        auto socket = co_await connect(m_url, m_settings);
        if (socket)
            co_await (receive(*socket) || send_all(*socket));
        else
            log_end(socket.error());
        m_outgoing.close();
        m_listener(room_event::State{RoomState::Closed}, 0);
    }

    asio::awaitable<void> receive(WebSocket& socket) {
        while (auto message = co_await socket.read()) {
            auto frame = json::parse_object(*message);
            if (!frame)
                continue;
            if (const auto nonce = frame->text("nonce"); nonce && frame->text("t") == "hello")
                send(json::write(join_frame(*nonce, m_room, m_peer, m_options)));
            for (auto& event : read_room_frame(std::move(*frame), m_room, m_peer))
                m_listener(std::move(event), message->size());
        }
    }

    asio::awaitable<void> send_all(WebSocket& socket) {
        const auto& times = m_settings.times;
        std::optional<std::uint64_t> received; // when the last ping left
        for (auto next_ping = Clock::now() + times.ping_every;;) {
            const auto frame = co_await m_outgoing.pop_until(next_ping);
            if (frame && frame->empty()) {
                co_await within(times.farewell, socket.close());
                co_return;
            }
            if (!frame) {
                if (received == socket.bytes_received())
                    co_return log_end("no answer to a ping");
                received = socket.bytes_received();
                next_ping += times.ping_every;
            }
            if (!(co_await within(times.write, frame ? socket.write(*frame) : socket.ping())).value_or(false))
                co_return;
        }
    }

    void log_end(std::string_view why) const {
        log::debug(log_target, "room {}: {}", std::string_view(m_room.id).substr(0, 4), why);
    }

    const asio::strand<asio::any_io_executor> m_strand;
    asio::cancellation_signal m_stop; ///< emitted on the strand only
    bool m_given_up = false;          ///< the same

    const std::string m_url;
    const Room m_room;
    const std::string m_peer;
    const Listener m_listener;
    const JoinOptions m_options;
    const LinkSettings m_settings;
    Queue<std::string> m_outgoing;
};

Signaling::Signaling(const asio::any_io_executor& executor, std::string url, Room room, std::string peer,
                     Listener listener, JoinOptions options, LinkSettings settings)
    : m_session(std::make_shared<Session>(executor, std::move(url), std::move(room), std::move(peer),
                                          std::move(listener), std::move(options), std::move(settings))) {
    m_session->start();
}
Signaling::~Signaling() { m_session->give_up(); }

const std::string& Signaling::peer() const { return m_session->peer(); }

void Signaling::send_signal(std::string_view to, const SignalPayload& payload) {
    send(signal_frame(m_session->room(), peer(), to, payload));
}
void Signaling::send(const json::Object& frame) { m_session->send(json::write(frame)); }
void Signaling::close() { m_session->send({}); }

} // namespace velmo::rtc
