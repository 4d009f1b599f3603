#include "messenger/running/expiry.h"

#include "core/ids.h"
#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/records/conversations.h"
#include "messenger/records/message_rows.h"
#include "messenger/records/sent_ids.h"
#include "messenger/transfers/content.h"

#include <fmt/format.h>

#include <algorithm>

namespace velmo {
namespace {

using Clock = std::chrono::steady_clock;

/// The clock can be changed, and the program's timers stand still while the computer sleeps.
constexpr auto longest_pause = std::chrono::seconds(15);
constexpr auto shortest_pause = std::chrono::milliseconds(100);

/// A file is needed until it has been sent.
constexpr auto may_go = "NOT (author = '' AND status = 'queued' AND fileId IS NOT NULL)";

/// The server may deliver the message again, and people may still edit it.
sqlite::Result<void> leave_mark(sqlite::Connection& db, const MessageRow& message, std::int64_t now) {
    if (message.author.empty())
        return {};
    TRY(db.run("INSERT OR IGNORE INTO tombstone(id, conv, author, ts) VALUES (?, ?, ?, ?)",
               TRY(sent_ids::mark_for(db, TRY(sent_ids::of_message(db, message.id)), message.author)),
               message.conv, message.author, now));
    return {};
}

/// When the next message expires. If there is none, there is no need to wake up.
Clock::time_point next_end(MessengerState& state) {
    static const auto first = fmt::format(
        "SELECT min(at) FROM (SELECT min(expiresAt) AS at FROM message WHERE expiresAt > 0 AND {} "
        "UNION ALL SELECT min(expiresAt) FROM messageEdit WHERE expiresAt > 0)",
        may_go);
    const auto end =
        state.store->read([](sqlite::Connection& db) { return db.one<std::optional<std::int64_t>>(first); });
    if (end && !*end)
        return Clock::time_point::max();
    const Clock::duration left = end ? std::chrono::milliseconds(**end - now_ms()) : longest_pause;
    return Clock::now() + std::clamp<Clock::duration>(left, shortest_pause, longest_pause);
}

} // namespace

sqlite::Result<std::set<std::string>> remove_expired(sqlite::Connection& db) {
    static const auto expired =
        fmt::format("{} WHERE expiresAt <= ? AND {} LIMIT 200", MessageRow::select_sql(), may_go);
    const auto now = now_ms();
    std::set<std::string> changed;
    for (const auto& message : TRY(db.all<MessageRow>(expired, now))) {
        TRY(messages::remove(db, message));
        TRY(leave_mark(db, message, now));
        changed.insert(message.conv);
    }
    for (const auto& conversation : changed)
        TRY(conversations::update_preview(db, conversation));
    TRY(db.run("DELETE FROM messageEdit WHERE expiresAt <= ?", now));
    return changed;
}

awaitable<void> expiry_loop(std::shared_ptr<MessengerState> state) {
    for (;;) {
        const auto changed = state->store->write(remove_expired);
        if (!changed) {
            log::warn("velmo_messenger", "can't remove expired messages: {}", changed.error().text());
            asio::steady_timer timer(state->executor, longest_pause);
            co_await timer.async_wait(use_awaitable);
            continue;
        }
        for (const auto& conversation : *changed) {
            state->emit(events::MessagesChanged{conversation});
            state->emit(events::ConversationChanged{conversation});
        }
        if (!changed->empty()) { // there may be more
            content::tidy(*state);
            continue;
        }
        while (co_await state->expiry_bell().wait_until(next_end(*state))) {
            // A new message may expire before the others.
        }
    }
}

} // namespace velmo
