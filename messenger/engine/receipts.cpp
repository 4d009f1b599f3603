#include "messenger/engine/receipts.h"

#include "core/envelope.h"
#include "core/log.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/records/id_list.h"
#include "messenger/records/sent_ids.h"

namespace velmo {
namespace {

constexpr auto gathering = std::chrono::milliseconds(150);

/// Stores a receipt that somebody hasn't received yet. "Read" implies "delivered".
sqlite::Result<void> keep(sqlite::Connection& db, const AccountId& sender, const Envelope& receipt) {
    TRY(db.run("INSERT INTO untoldReceipt(msg, account, state) SELECT id, ?1, ?2 FROM message "
               "WHERE id IN (SELECT value FROM json_each(?3)) "
               "ON CONFLICT(msg) DO UPDATE SET state = excluded.state WHERE state = 'delivered'",
               sender, receipt.state, id_list(*receipt.ids)));
    return {};
}

template <class Dues> void keep(MessengerState& state, const Dues& dues) {
    const auto kept = state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        for (const auto& due : dues)
            TRY(keep(db, due.to, due.receipt));
        return {};
    });
    if (!kept)
        log::warn("velmo_messenger", "can't keep receipts: {}", kept.error().text());
}

/// Most receipts were never stored, and then nothing has to be written.
void forget(MessengerState& state, const Envelope& receipt) {
    constexpr auto stored = "FROM untoldReceipt WHERE msg IN (SELECT value FROM json_each(?1)) "
                            "AND ?2 IN (state, 'read')";
    const auto ids = id_list(*receipt.ids);
    const auto is_stored = state.store->read([&](sqlite::Connection& db) {
        return db.one<bool>(fmt::format("SELECT EXISTS (SELECT 1 {})", stored), ids, receipt.state);
    });
    if (is_stored == true)
        std::ignore = state.store->write([&](sqlite::Connection& db) {
            return db.run(fmt::format("DELETE {}", stored), ids, receipt.state);
        });
}

/// Replaces the ids that these messages have here with those under which others know them.
Envelope as_sent(MessengerState& state, Envelope receipt) {
    for (auto& id : *receipt.ids)
        id = state.store->read([&](sqlite::Connection& db) { return sent_ids::of_message(db, id); })
                 .value_or(id);
    return receipt;
}

} // namespace

void Receipts::add(const AccountId& sender, const std::string& conversation, MessageStatus reached,
                   const std::vector<std::string>& messages) {
    std::lock_guard lock(m_lock);
    auto& waiting = m_waiting[{sender, conversation, reached}];
    waiting.insert(waiting.end(), messages.begin(), messages.end());
}

void Receipts::came_online(MessengerState& state, const AccountId& sender) {
    using Untold = std::tuple<std::string, std::string, Word<MessageStatus>>;
    const auto untold = state.store->read([&](sqlite::Connection& db) {
        return db.all<Untold>(
            "SELECT m.id, m.conv, r.state FROM untoldReceipt r JOIN message m ON m.id = r.msg "
            "WHERE r.account = ? ORDER BY m.ts, m.id",
            sender);
    });
    if (untold)
        for (const auto& [message, conversation, reached] : *untold)
            add(sender, conversation, reached, {message});
}

void Receipts::send_soon(MessengerState& state) {
    std::lock_guard lock(m_lock);
    if (!m_waiting.empty() && !std::exchange(m_gathering, true))
        state.spawn(send_later(state.shared_from_this()));
}

Receipts::Waiting Receipts::pop(const MessengerState& state) {
    std::lock_guard lock(m_lock);
    m_gathering = false;
    // If more messages are arriving, the receive loop calls again after the last of them.
    return state.net.has_event() ? Waiting() : std::exchange(m_waiting, {});
}

void Receipts::prepare(MessengerState& state, const Waiting& waiting) {
    const bool is_invisible = status::mine(state).state == StatusState::Invisible;
    for (const auto& [subject, messages] : waiting) {
        const auto& [sender, conversation, reached] = subject;
        if (is_invisible && reached == MessageStatus::Delivered)
            continue;
        for (const auto& batch : in_batches(messages)) {
            auto receipt = state.envelope(EnvelopeType::Receipt);
            receipt.conv = conversation;
            receipt.ids = batch;
            receipt.state = word_of(reached);
            std::lock_guard lock(m_lock);
            m_due.push_back({.to = sender, .receipt = std::move(receipt)});
        }
    }
}

awaitable<void> Receipts::send_later(std::shared_ptr<MessengerState> state) {
    asio::steady_timer timer(state->executor, gathering);
    co_await timer.async_wait(use_awaitable);
    auto& self = state->receipts;
    self.prepare(*state, self.pop(*state));
    if (state->net.link_state() == LinkState::Online)
        state->wake_outbox();
    else
        self.put_away(*state);
}

void Receipts::put_away(MessengerState& state) {
    std::unique_lock lock(m_lock);
    const auto waiting = std::exchange(m_waiting, {});
    lock.unlock();
    prepare(state, waiting);
    lock.lock();
    const auto due = m_due;
    lock.unlock();
    if (!due.empty())
        keep(state, due);
}

std::optional<Receipts::Due> Receipts::next() {
    std::lock_guard lock(m_lock);
    return m_due.empty() ? std::nullopt : std::optional(m_due.front());
}

awaitable<bool> Receipts::send_next(std::shared_ptr<MessengerState> state) {
    auto& self = state->receipts;
    const auto due = self.next();
    if (!due)
        co_return false;
    if (co_await send_and_wait(state, due->to, as_sent(*state, due->receipt)))
        forget(*state, due->receipt);
    else
        keep(*state, std::span(&*due, 1));
    std::lock_guard lock(self.m_lock);
    self.m_due.pop_front();
    co_return true;
}

} // namespace velmo
