#include "messenger/records/gone_chats.h"

#include "core/base64url.h"
#include "core/ids.h"
#include "messenger/records/conversations.h"

#include <algorithm>

namespace velmo::gone_chats {
namespace {

constexpr std::int64_t settling = 5000;
/// Per group, so that nobody can keep the user's program sending forever.
constexpr std::int64_t most_goodbyes = 100;

/// Strangers can name any number of groups, so only the latest hundred are kept.
sqlite::Result<void> trim_groups(sqlite::Connection& db) {
    TRY(db.run("DELETE FROM goneChat WHERE conv LIKE 'g:%' AND rowid NOT IN "
               "(SELECT rowid FROM goneChat WHERE conv LIKE 'g:%' ORDER BY rowid DESC LIMIT 100)"));
    return {};
}

/// Never stores a time ahead of the user's clock: otherwise somebody could keep the user out of a group
/// forever.
sqlite::Result<void> add(sqlite::Connection& db, std::string_view conversation, std::int64_t ts,
                         std::int64_t timer, std::optional<std::int64_t> left_at) {
    TRY(db.run("INSERT INTO goneChat(conv, ts, timer, leftAt) VALUES (?, ?, ?, ?) "
               "ON CONFLICT (conv) DO UPDATE SET ts = max(ts, excluded.ts), timer = excluded.timer, "
               "leftAt = coalesce(excluded.leftAt, leftAt)",
               conversation, std::min(ts, now_ms()), timer, left_at));
    return trim_groups(db);
}

} // namespace

sqlite::Result<void> remember(sqlite::Connection& db, const ConversationRow& chat) {
    return add(db, chat.id, chat.roster_ts, chat.timer, std::nullopt);
}

sqlite::Result<std::optional<GoneChatRow>> find(sqlite::Connection& db, std::string_view conversation) {
    return GoneChatRow::get(db, conversation);
}

sqlite::Result<void> restore(sqlite::Connection& db, ConversationRow& chat) {
    TRY(conversations::set_left_over_aside(db, chat.id));
    if (const auto gone = TRY(find(db, chat.id))) {
        chat.timer = gone->timer;
        chat.roster_ts = chat.heard_ts = gone->ts;
        TRY(db.run("DELETE FROM goneChat WHERE conv = ?", chat.id));
    }
    return {};
}

sqlite::Result<void> mark_absent(sqlite::Connection& db, std::string_view group, std::int64_t ts) {
    return add(db, group, ts, 0, std::nullopt);
}

sqlite::Result<void> mark_left(sqlite::Connection& db, std::string_view group, std::int64_t ts) {
    return add(db, group, ts, 0, ts);
}

sqlite::Result<bool> say_goodbye_again(sqlite::Connection& db, const AccountId& own, std::string_view group,
                                       const std::vector<Member>& unaware) {
    auto chat = TRY(GoneChatRow::get(db, group));
    if (!chat || !chat->left_at)
        return false;
    for (const auto& member : unaware) {
        auto key = b64url_decode(member.ik);
        if (member.account == own || !key || chat->goodbyes >= most_goodbyes)
            continue;
        // Sent later, because it must not overtake the record that adds somebody.
        const GroupNewsRow news{.conv = chat->conv,
                                .account = member.account,
                                .ik = std::move(*key),
                                .ts = chat->left_at,
                                .due = now_ms() + settling};
        TRY(news.upsert(db));
        ++chat->goodbyes;
    }
    TRY(chat->upsert(db));
    return true;
}

} // namespace velmo::gone_chats
