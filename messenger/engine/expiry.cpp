#include "messenger/engine/expiry.h"

#include "core/ids.h"
#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/records/conversations.h"
#include "messenger/records/messages.h"
#include "messenger/transfers/content.h"

#include <algorithm>
#include <limits>

namespace velmo {
namespace {

/// In milliseconds. Messages may come that disappear soon, but the computer sleeps better the less it is
/// woken.
constexpr std::int64_t first_pause = 5000;
constexpr std::int64_t longest_pause = 15'000;

/// The server may deliver it once more, and people may still edit it.
sqlite::Result<void> leave_mark(sqlite::Connection& db, const MessageRow& message, std::int64_t now) {
    if (message.author.empty())
        return {};
    TRY(db.run("INSERT OR IGNORE INTO tombstone(id, conv, author, ts) VALUES (?, ?, ?, ?)", message.id,
               message.conv, message.author, now));
    return {};
}

std::chrono::milliseconds until_next(MessengerState& state, std::int64_t pause) {
    const auto next = state.store->read([](sqlite::Connection& db) {
        return db.one<std::optional<std::int64_t>>("SELECT min(expiresAt) FROM message WHERE expiresAt > 0");
    });
    const auto end = next && *next ? **next : std::numeric_limits<std::int64_t>::max();
    return std::chrono::milliseconds(std::clamp<std::int64_t>(end - now_ms(), 100, pause));
}

} // namespace

sqlite::Result<std::set<std::string>> remove_expired(sqlite::Connection& db) {
    // A file that is still being sent is needed until then.
    static const auto expired =
        MessageRow::select_sql() +
        " WHERE expiresAt <= ? AND NOT (author = '' AND status = 'queued' AND fileId IS NOT NULL) LIMIT 200";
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
    auto pause = first_pause;
    for (asio::steady_timer timer(state->executor);;) {
        auto changed = state->store->write(remove_expired);
        if (!changed)
            log::warn("velmo_messenger", "can't remove expired messages: {}", changed.error().text());
        for (const auto& conversation : changed.value_or(std::set<std::string>())) {
            state->emit(events::MessagesChanged{conversation});
            state->emit(events::ConversationChanged{conversation});
        }
        if (changed && !changed->empty()) { // there may be more
            content::tidy(*state);
            pause = first_pause;
            continue;
        }
        timer.expires_after(until_next(*state, pause));
        pause = std::min(pause * 2, longest_pause);
        co_await timer.async_wait(use_awaitable);
    }
}

} // namespace velmo
