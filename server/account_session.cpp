/*
 * Serves one connected account: receive() picks a handler by the frame's "t", and the handler
 * works with the shared services and answers under the frame's "rid". The session must be owned by
 * a shared_ptr before start(), because results that arrive later reach it only through a weak
 * reference. start() asks the store for today's count, and only then does enter() register the
 * session, greet the client and start delivery. What the account sends either goes straight to the
 * recipient's live session or is stored first and then handed on.
 */
#include "server/account_session.h"

#include "core/base64url.h"
#include "core/ids.h"

#include <unordered_map>

namespace velmo::server {

namespace {

/// More than everything in a "msg" frame apart from its body.
constexpr std::size_t frame_around_body = 256;
// Compared with the decoded size, whereas the limit of a frame applies to the base64url text,
// which is about a third longer.
constexpr std::size_t largest_sync = 40'960;
constexpr std::size_t smallest_sealed = 82;
constexpr std::size_t most_mids = 1000;

/// The id of a request, which is repeated in its answer. Clients use 16 characters.
std::string_view rid_of(const json::Object& frame) {
    // A longer id counts as missing, so its request is carried out but not answered. The result is
    // a view, so handlers that answer later copy it into a string first.
    auto rid = frame.text("rid").value_or("");
    return rid.size() <= 64 ? rid : "";
}

/// The size of a sealed message; nothing if it isn't one.
std::optional<std::size_t> sealed_size(std::string_view body) {
    auto bytes = b64url_decode(body);
    // The length is checked first, so front() isn't called on an empty body.
    if (!bytes || bytes->size() < smallest_sealed || bytes->front() != 1)
        return std::nullopt;
    return bytes->size();
}

bool is_account(std::string_view text) { return b64url_array<16>(text).has_value(); }

} // namespace

// Members are initialised in the order of their declaration, so m_account is set before Delivery
// takes it. The parameter `account` has been moved from by then.
AccountSession::AccountSession(Services& services, Connection& connection, AccountId account,
                               std::string nonce)
    : m_services(services), m_connection(connection), m_account(std::move(account)),
      m_nonce(std::move(nonce)),
      m_delivery(std::make_shared<Delivery>(services.stored_messages, connection, m_account)),
      m_settling(services.executor) {}

// Presence is given up only if this session is still the account's current one. If a newer session
// has replaced it, leaving would make an account that is connected look absent. A session that
// ended before enter() isn't in the table either, so it leaves nothing.
AccountSession::~AccountSession() {
    m_services.pads.leave_all(m_connection);
    if (m_services.accounts.leave(m_account, *this))
        m_services.presence.leave(m_account);
}

void AccountSession::start() {
    m_services.stored_messages.offline_today(
        m_account, now_ms(),
        later([](AccountSession& self, const sqlite::Result<std::int64_t>& offline_today) {
            // If the count can't be read, the account is still let in, with a count of 0.
            self.enter(offline_today.value_or(0));
        }));
}

void AccountSession::enter(std::int64_t offline_today) {
    // The new session is in the table before the old connection closes, so the old one's
    // destructor finds that it was replaced.
    if (auto* replaced = m_services.accounts.enter(m_account, *this))
        replaced->connection().close();
    m_services.presence.enter(m_connection, m_account);
    m_ready = true;
    m_offline_today = offline_today;
    m_connection.send(limits_frame("ready"));
    m_delivery->start();

    // Without any frame from the client, the account settles when this time is up. A cancelled
    // wait arrives with an error and does nothing.
    m_settling.expires_after(std::chrono::milliseconds(m_services.limits.settle_ms));
    m_settling.async_wait(later([](AccountSession& self, boost::system::error_code error) {
        if (!error)
            self.settle();
    }));
}

void AccountSession::settle() {
    // The timer and each processed frame lead here, but only the first call has an effect.
    if (std::exchange(m_settled, true))
        return;
    m_settling.cancel();
    m_services.presence.show(m_account, !m_invisible);
}

json::Object AccountSession::limits_frame(std::string_view type) const {
    const auto& limits = m_services.limits;
    json::Object granted;
    // An unlimited allowance is expressed by leaving out its key.
    if (limits.offline_per_day != ServerLimits::unlimited)
        granted.set("offline_per_day", limits.offline_per_day);
    granted.set("max_body", limits.max_body);
    granted.set("wait_days", limits.wait_days);
    granted.set("blobs", limits.blobs != 0);
    granted.set("blob_max", limits.blob_max);
    granted.set("host_calls", true);
    if (limits.traffic_included != ServerLimits::unlimited)
        granted.set("traffic_included", limits.traffic_included);
    json::Object usage = {{"offline_today", m_offline_today}, {"traffic_month", 0}};
    return {{"t", type},
            {"account", m_account},
            {"tier", m_services.tier},
            {"limits", std::move(granted)},
            {"usage", std::move(usage)}};
}

void AccountSession::report_limits() { m_connection.send(limits_frame("tier")); }

void AccountSession::receive(const json::Object& frame) {
    using Handler = void (AccountSession::*)(const json::Object&);
    static const std::unordered_map<std::string_view, Handler> handlers = {
        {"status", &AccountSession::status},         {"watch", &AccountSession::watch},
        {"ack", &AccountSession::acknowledge},       {"send", &AccountSession::send},
        {"delete", &AccountSession::delete_account}, {"blob-new", &AccountSession::create_blob},
        {"tg-set", &AccountSession::find_stickers},  {"call-new", &AccountSession::open_call},
    };
    // Until enter() has run, frames are dropped without an answer, so clients have to wait for
    // "ready".
    if (!m_ready)
        return;
    auto type = frame.text("t").value_or("");
    auto handler = handlers.find(type);
    // A refusal set in `faults` comes before any handler. A type that isn't in the table is
    // offered to the pads, and it's a bad request only if they don't take it either.
    if (auto code = m_services.faults.refusal_of(type))
        refuse(rid_of(frame), *code);
    else if (handler != handlers.end())
        (this->*handler->second)(frame);
    else if (!m_services.pads.receive(m_connection, m_account, frame))
        refuse(rid_of(frame), "bad_request");
    // This follows the handler so that a first frame "status" can set m_invisible before settle()
    // reads it. The other way round, an invisible account would be shown for a moment.
    settle();
}

void AccountSession::status(const json::Object& frame) {
    m_invisible = frame.flag("invisible").value_or(false);
    // Before the session has settled, the wish is only remembered, and settle() applies it.
    if (m_settled)
        m_services.presence.show(m_account, !m_invisible);
}

// Entries that aren't text, aren't valid ids or name the account itself are skipped. Without a
// list, the set is empty.
void AccountSession::watch(const json::Object& frame) {
    Presence::Accounts accounts;
    if (const auto* listed = frame.array("accounts"))
        for (const auto& account : *listed)
            if (const auto* text = account.as_text(); text && is_account(*text) && *text != m_account)
                accounts.insert(*text);
    m_services.presence.watch(m_account, std::move(accounts));
}

void AccountSession::acknowledge(const json::Object& frame) {
    const auto* mids = frame.array("mids");
    // A list that is too long is ignored as a whole: with 1001 mids, none is acknowledged.
    if (mids && mids->size() <= most_mids && !m_services.faults.ignore_acks)
        m_services.stored_messages.acknowledge(m_account, *mids);
}

void AccountSession::send(const json::Object& frame) {
    auto rid = rid_of(frame);
    auto to = frame.text("to").value_or("");
    auto body = frame.text("body").value_or("");
    auto size = sealed_size(body);
    if (!is_account(to) || !size)
        return refuse(rid, "bad_request");
    // A message that the recipient can't receive would end every one of their sessions.
    if (body.size() > largest_frame - frame_around_body)
        return refuse(rid, "too_big");

    auto kind = frame.text("kind").value_or("");
    // Who is offline learns later that somebody has called.
    const bool rings = (kind == "call" && frame.text("ring")) || (kind == "eph" && frame.text("ring_end"));
    // A ringing call to somebody who seems offline is stored like a message. If they seem online,
    // it goes on below and reaches only a live session.
    if (kind == "msg" || (rings && !seems_online(AccountId(to))))
        return send_stored({.to = AccountId(to), .from = m_account, .body = std::string(body)}, *size, rid);
    if (kind == "sync" && *size > largest_sync)
        return refuse(rid, "too_big");
    if (kind != "sync" && kind != "eph" && kind != "call")
        return refuse(rid, "bad_request");
    // "rate" lets the sender keep envelopes that must be synchronised and try again. After any other refusal
    // they would be lost.
    const std::string_view refusal = kind == "sync" ? "rate" : "offline";
    if (seems_online(AccountId(to)))
        return pass_on(AccountId(to), kind, body) ? confirm(rid) : refuse(rid, refusal);
    // Somebody who seems offline may still have a session. The sender is told the same in both
    // cases, and pass_on() delivers if it can.
    refuse(rid, refusal); // refused first, so that the time this takes doesn't reveal anything either
    pass_on(AccountId(to), kind, body);
}

// This relies on presence and not on the table of sessions, so false doesn't mean that there is no
// session.
bool AccountSession::seems_online(const AccountId& account) const {
    return m_services.presence.watches(account, m_account);
}

bool AccountSession::pass_on(const AccountId& to, std::string_view kind, std::string_view body) {
    auto* recipient = m_services.accounts.find(to);
    // Nothing is stored on this path, so a frame for a recipient who is too far behind is dropped.
    // It also carries no "mid", as there is nothing to acknowledge.
    if (!recipient || recipient->m_connection.backlog() > most_behind)
        return false;
    recipient->m_connection.send(
        {{"t", "msg"}, {"from", m_account}, {"kind", kind}, {"body", body}, {"ts", now_ms()}});
    return true;
}

void AccountSession::send_stored(StoredMessage message, std::size_t size, std::string_view rid) {
    const auto& limits = m_services.limits;
    const bool offline = !seems_online(message.to);
    // With a max_body of 1000, a message of 1001 bytes is refused if the recipient seems offline.
    // If they seem online, it passes unless max_body_always is set.
    if ((offline || limits.max_body_always) && std::cmp_greater(size, limits.max_body))
        return refuse(rid, "too_big");
    if (m_services.stored_messages.is_behind())
        return refuse(rid, "rate");

    message.ts = now_ms();
    // Stays empty if the recipient seems online, so that the deposit is made without a daily
    // allowance.
    std::optional<std::int64_t> offline_per_day;
    if (offline)
        offline_per_day = limits.offline_per_day;
    // The recipient gets the message whether or not the sender is still connected by then.
    auto hand_on = [&services = m_services, sender = weak_from_this(),
                    rid = std::string(rid)](const sqlite::Result<Deposit>& deposit) {
        if (auto self = sender.lock())
            self->answer_deposit(deposit, rid);
        // The recipient's session is looked up only now, since it may have begun or ended while
        // the message was being stored.
        if (deposit && deposit->message)
            if (auto* recipient = services.accounts.find(deposit->message->to))
                recipient->m_delivery->deliver(*deposit->message);
    };
    // The callback holds the services by reference and the sender weakly, so the services must
    // outlive every deposit under way.
    m_services.stored_messages.deposit(std::move(message), offline_per_day, std::move(hand_on));
}

void AccountSession::answer_deposit(const sqlite::Result<Deposit>& deposit, std::string_view rid) {
    if (!deposit)
        // The disk may have space again later, so the sender should keep the message.
        return refuse(rid, "rate");
    if (!deposit->message)
        return refuse(rid, "limit");
    confirm(rid);
    if (deposit->offline_today)
        report_usage(*deposit->offline_today);
}

void AccountSession::report_usage(std::int64_t offline_today) {
    // exchange() returns the old count, so the client hears of it only when the number has
    // changed.
    if (std::exchange(m_offline_today, offline_today) != offline_today)
        report_limits();
}

void AccountSession::count_anew() {
    m_services.stored_messages.offline_today(
        m_account, now_ms(),
        later([](AccountSession& self, const sqlite::Result<std::int64_t>& offline_today) {
            // If the new count can't be read, the old one stands in for it, and so nothing is
            // reported.
            self.report_usage(offline_today.value_or(self.m_offline_today));
        }));
}

// Works in two steps: the blobs go first, and the stored messages only once that has succeeded. If
// either step fails, the client gets "rate" and stays connected, so it can ask again. The
// connection closes only after the confirmation has been sent.
void AccountSession::delete_account(const json::Object& frame) {
    std::string rid(rid_of(frame));
    auto finish = [rid](AccountSession& self, const sqlite::Result<bool>& done) {
        if (!done)
            return self.refuse(rid, "rate");
        self.confirm(rid);
        self.m_connection.close();
    };
    m_services.blobs.forget(m_account,
                            later([rid, finish](AccountSession& self, const sqlite::Result<bool>& done) {
                                if (!done)
                                    return self.refuse(rid, "rate");
                                self.m_services.stored_messages.forget(self.m_account, self.later(finish));
                            }));
}

void AccountSession::create_blob(const json::Object& frame) {
    const auto& limits = m_services.limits;
    auto rid = std::string(rid_of(frame));
    auto size = frame.integer("size").value_or(0);
    if (size < 1)
        return refuse(rid, "bad_request");
    // The client states the sealed size, while blob_max is the size before sealing. A blob_max of
    // 1,000,000 takes 4 blocks with 16 bytes added to each, so up to 1,000,064 is accepted.
    if (!limits.blobs || size > sealed_file_size(limits.blob_max))
        return refuse(rid, "too_big");
    m_services.blobs.create(
        m_account, size, later([rid](AccountSession& self, const sqlite::Result<Blobs::Ticket>& ticket) {
            if (!ticket)
                return self.refuse(rid, "rate");
            self.answer(rid,
                        {{"t", "blob"}, {"blob", ticket->blob}, {"put", ticket->put}, {"get", ticket->get}});
        }));
}

void AccountSession::find_stickers(const json::Object& frame) {
    auto set = m_services.stickers.find(frame.text("name").value_or(""));
    if (!set)
        return refuse(rid_of(frame), set.error());
    set->set("t", "tg-set");
    answer(rid_of(frame), std::move(*set));
}

void AccountSession::open_call(const json::Object& frame) {
    // open_call() returns a code only if it refuses, so an empty result means success.
    if (auto refusal = m_services.rooms.open_call(m_account, frame, m_nonce))
        refuse(rid_of(frame), *refusal);
    else
        confirm(rid_of(frame));
}

void AccountSession::answer(std::string_view rid, json::Object frame) {
    if (rid.empty())
        return;
    frame.set("rid", rid);
    m_connection.send(frame);
}

void AccountSession::confirm(std::string_view rid) { answer(rid, {{"t", "ok"}}); }

void AccountSession::refuse(std::string_view rid, std::string_view code) {
    answer(rid, {{"t", "error"}, {"code", code}});
}

} // namespace velmo::server
