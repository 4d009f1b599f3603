#include "net/link.h"

#include "net/frames.h"
#include "net/web_socket.h"

#include <algorithm>

namespace velmo::net {
namespace {

/// The largest frame that the server accepts. A larger one would end the session, and the next one too, since
/// everything unanswered is sent again.
constexpr std::size_t largest_frame = WebSocket::largest_message;

/// Roughly how much memory an event takes. JSON values are much larger than their text.
std::size_t size_of(const NetEvent& event, std::size_t text_size) {
    constexpr std::size_t growth = 20;
    return sizeof event + text_size * (std::holds_alternative<link_event::Other>(event) ? growth : 1);
}

} // namespace

Link::Link(const asio::any_io_executor& executor, Identity identity)
    : m_executor(executor), m_identity(std::move(identity)), m_events(executor) {}

bool Link::begin(std::shared_ptr<Run> run) {
    std::lock_guard lock(m_mutex);
    if (m_run)
        return false;
    m_run = std::move(run);
    return true;
}

std::shared_ptr<Link::Run> Link::end() {
    std::lock_guard lock(m_mutex);
    drop_session();
    return std::exchange(m_run, nullptr);
}

LinkState Link::state() const {
    std::lock_guard lock(m_mutex);
    return m_state;
}

std::optional<AccountLimits> Link::limits() const {
    std::lock_guard lock(m_mutex);
    return m_limits;
}

std::optional<std::string> Link::nonce() const {
    std::lock_guard lock(m_mutex);
    return m_nonce;
}

void Link::send(const json::Object& frame) {
    std::lock_guard lock(m_mutex);
    if (m_state == LinkState::Online)
        queue(frame);
}

std::shared_ptr<Link::ReplySlot> Link::ask(const std::string& rid, const json::Object& frame) {
    std::lock_guard lock(m_mutex);
    if (m_state != LinkState::Online)
        return nullptr;
    auto slot = std::make_shared<ReplySlot>(m_executor);
    auto text = json::write(frame);
    if (text.size() > largest_frame) {
        slot->push(std::unexpected(RequestError{RequestError::Kind::Server, "too_big"}));
        return slot;
    }
    m_requests.insert_or_assign(rid, slot);
    queue(std::move(text));
    return slot;
}

void Link::stop_asking(const std::string& rid) {
    std::lock_guard lock(m_mutex);
    m_requests.erase(rid);
}

void Link::set_invisible(bool invisible) {
    std::lock_guard lock(m_mutex);
    if (std::exchange(m_invisible, invisible) != invisible && m_state == LinkState::Online)
        queue(status_frame(invisible));
}

void Link::watch(std::vector<AccountId> accounts) {
    std::lock_guard lock(m_mutex);
    m_watch = std::move(accounts);
    if (m_state == LinkState::Online)
        queue(watch_frame(m_watch));
}

bool Link::add_ack(std::string mid) {
    std::lock_guard lock(m_mutex);
    m_acks.push_back(std::move(mid));
    return m_acks.size() == 1;
}

void Link::send_acks() {
    constexpr std::size_t most_in_a_frame = 1000;
    std::lock_guard lock(m_mutex);
    auto acks = std::exchange(m_acks, {});
    if (m_state != LinkState::Online)
        return;
    for (std::span<const std::string> rest(acks); !rest.empty();) {
        auto part = rest.first(std::min(rest.size(), most_in_a_frame));
        queue(ack_frame(part));
        rest = rest.subspan(part.size());
    }
}

bool Link::connecting(const Run& run) {
    std::lock_guard lock(m_mutex);
    if (!is_current(run))
        return false;
    change_state(LinkState::Connecting);
    return true;
}

std::shared_ptr<Link::Outgoing> Link::open_session(const Run& run) {
    std::lock_guard lock(m_mutex);
    if (!is_current(run))
        return nullptr;
    m_outgoing = std::make_shared<Outgoing>(run.strand);
    return m_outgoing;
}

bool Link::close_session(const Run& run) {
    std::lock_guard lock(m_mutex);
    if (!is_current(run))
        return false;
    drop_session();
    return true;
}

bool Link::receive(const Run& run, std::string_view text) {
    auto frame = json::parse_object(text);
    if (!frame || settle(run, *frame, text.size()))
        return false;
    auto read = read_server_frame(std::move(*frame));
    if (auto* hello = std::get_if<Hello>(&read))
        greet(run, std::move(hello->nonce));
    auto* event = std::get_if<NetEvent>(&read);
    return event && report(run, std::move(*event), text.size());
}

/// Returns whether the frame answers a request, in which case it needs no further handling.
bool Link::settle(const Run& run, json::Object& frame, std::size_t text_size) {
    auto rid = frame.text("rid");
    if (!rid)
        return false;
    std::shared_ptr<ReplySlot> slot;
    {
        std::lock_guard lock(m_mutex);
        if (auto request = m_requests.find(std::string(*rid)); is_current(run) && request != m_requests.end())
            slot = m_requests.extract(request).mapped();
    }
    if (!slot)
        return false;

    auto type = frame.text("t");
    if (type == "tier")
        report(run, link_event::Limits{account_limits(frame)}, text_size);
    if (type == "error")
        slot->push(std::unexpected(
            RequestError{RequestError::Kind::Server, std::string(frame.text("code").value_or("error"))}));
    else
        slot->push(std::move(frame));
    return true;
}

void Link::greet(const Run& run, std::string nonce) {
    auto answer = auth_frame(auth_proof(m_identity, nonce));
    std::lock_guard lock(m_mutex);
    if (!is_current(run) || !m_outgoing)
        return;
    m_nonce = std::move(nonce);
    queue(answer);
}

/// Returns true if the event says that the server has accepted the session.
bool Link::report(const Run& run, NetEvent event, std::size_t text_size) {
    std::lock_guard lock(m_mutex);
    if (!is_current(run) || !m_outgoing)
        return false;
    if (auto* limits = std::get_if<link_event::Limits>(&event))
        m_limits = limits->limits;
    auto* ready = std::get_if<link_event::Ready>(&event);
    if (ready)
        accept(ready->limits);
    auto size = size_of(event, text_size);
    m_events.push(std::move(event), size);
    return ready;
}

void Link::accept(const AccountLimits& limits) {
    m_limits = limits;
    change_state(LinkState::Online);
    if (m_invisible)
        queue(status_frame(true));
    if (!m_watch.empty())
        queue(watch_frame(m_watch));
}

void Link::change_state(LinkState state) {
    if (std::exchange(m_state, state) != state)
        m_events.push(link_event::Link{state});
}

void Link::queue(const json::Object& frame) { queue(json::write(frame)); }

void Link::queue(std::string text) {
    auto size = text.size();
    m_outgoing->push(std::move(text), size);
}

/// Only the user's own settings carry over to the next session.
void Link::drop_session() {
    m_outgoing = nullptr;
    m_nonce.reset();
    m_limits.reset();
    m_acks.clear();
    for (auto& [rid, slot] : std::exchange(m_requests, {}))
        slot->push(std::unexpected(RequestError{RequestError::Kind::Offline}));
    change_state(LinkState::Offline);
}

} // namespace velmo::net
