#include "net/net_client.h"

#include "core/base64url.h"
#include "net/frames.h"
#include "net/link.h"
#include "net/link_task.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/thread_pool.hpp>

namespace velmo {

using namespace net;

namespace {

/// A pending request. The link forgets it once nobody waits for its reply any more.
struct Request {
    Request(std::shared_ptr<Link> by, json::Object frame)
        : link(std::move(by)), rid(b64url(random_bytes<12>())) {
        frame.set("rid", rid);
        slot = link->ask(rid, frame);
    }
    ~Request() { link->stop_asking(rid); }

    const std::shared_ptr<Link> link;
    const std::string rid;
    std::shared_ptr<Link::ReplySlot> slot; ///< nothing if the link was offline
};

asio::awaitable<Reply> reply_to(std::unique_ptr<Request> request, Clock::time_point limit) {
    if (!request->slot)
        co_return std::unexpected(RequestError{RequestError::Kind::Offline});
    auto reply = co_await request->slot->pop_until(limit);
    if (!reply)
        co_return std::unexpected(RequestError{RequestError::Kind::TimedOut});
    co_return std::move(*reply);
}

asio::awaitable<std::optional<NetEvent>> next_event_of(std::shared_ptr<Link> link) {
    co_return co_await link->events().pop();
}

asio::awaitable<void> send_acks_after(std::shared_ptr<Link> link, Clock::duration pause) {
    co_await sleep_for(pause);
    link->send_acks();
}

/// A stopped task ends with an exception, like every cancelled coroutine. Any other exception is unexpected.
void check_end(const Link::Run& run, const std::exception_ptr& error) {
    if (error && !run.stopped)
        std::rethrow_exception(error);
}

} // namespace

std::string RequestError::message() const {
    switch (kind) {
    case Kind::Offline:
        return "offline";
    case Kind::TimedOut:
        return "timed out";
    case Kind::Server:
        return "server: " + code;
    }
}

NetClient::NetClient(asio::any_io_executor executor, std::string url, Identity identity,
                     LinkSettings settings)
    : m_executor(std::move(executor)), m_url(std::move(url)), m_settings(std::move(settings)),
      m_link(std::make_shared<Link>(m_executor, std::move(identity))),
      m_thread(std::make_unique<asio::thread_pool>(1)) {}

NetClient::~NetClient() {
    m_link->events().close(); // must come first: nobody is left to hear about the end of the link
    stop();
}

void NetClient::start() {
    auto run = std::make_shared<Link::Run>(m_thread->get_executor());
    if (!m_link->begin(run))
        return;
    asio::post(run->strand, [run, task = keep_connected(m_link, run, m_url, m_settings)]() mutable {
        auto ended = [run](const std::exception_ptr& error) { check_end(*run, error); };
        asio::co_spawn(run->strand, std::move(task), asio::bind_cancellation_slot(run->stop.slot(), ended));
    });
}

void NetClient::stop() {
    if (auto run = m_link->end())
        asio::post(run->strand, [run] {
            run->stopped = true;
            run->stop.emit(asio::cancellation_type::terminal);
        });
}

asio::awaitable<std::optional<NetEvent>> NetClient::next_event() { return next_event_of(m_link); }
bool NetClient::has_event() const { return !m_link->events().empty(); }

LinkState NetClient::link_state() const { return m_link->state(); }
std::optional<AccountLimits> NetClient::limits() const { return m_link->limits(); }
std::optional<std::string> NetClient::session_nonce() const { return m_link->nonce(); }

asio::awaitable<Reply> NetClient::request(json::Object frame, std::chrono::milliseconds limit) {
    return reply_to(std::make_unique<Request>(m_link, std::move(frame)), Clock::now() + limit);
}

asio::awaitable<Reply> NetClient::send_envelope(std::string_view to, std::string_view kind, ByteView sealed,
                                                const json::Object& extras) {
    return request(send_frame(to, kind, sealed, extras), std::chrono::seconds(15));
}

void NetClient::send(const json::Object& frame) { m_link->send(frame); }
void NetClient::set_invisible(bool invisible) { m_link->set_invisible(invisible); }
void NetClient::watch(std::vector<AccountId> accounts) { m_link->watch(std::move(accounts)); }

void NetClient::queue_ack(std::string mid) {
    if (m_link->add_ack(std::move(mid)))
        asio::co_spawn(m_executor, send_acks_after(m_link, m_settings.times.gather_acks), asio::detached);
}

} // namespace velmo
