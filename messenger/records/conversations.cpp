#include "messenger/records/conversations.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/json.h"
#include "messenger/records/gone_chats.h"
#include "messenger/records/group_words.h"
#include "messenger/records/message_rows.h"

#include <fmt/ranges.h>

#include <array>

namespace velmo::conversations {
namespace {

/// How much the clocks of two people may differ. Beyond that, one of them is simply wrong.
constexpr std::int64_t clocks_differ = 5LL * 60 * 1000;
constexpr std::int64_t day = 24LL * 60 * 60 * 1000;
/// How far ahead of the clock a series of quick messages can run, because each must be a little later than
/// the one before.
constexpr std::int64_t quick_exchange = 1000;

/// The end of a query for the newest message of a chat.
const std::string& newest_shown() {
    static const auto sql = [] {
        std::vector<std::string> kinds;
        for (std::uint8_t value = 0; !word_of(static_cast<MessageKind>(value)).empty(); ++value)
            if (const auto traits = traits_of(static_cast<MessageKind>(value)); traits.is_newest)
                kinds.push_back(fmt::format("'{}'", traits.word));
        return fmt::format(" WHERE conv = ? AND type IN ({}) ORDER BY ts DESC, id DESC LIMIT 1",
                           fmt::join(kinds, ", "));
    }();
    return sql;
}

/// The time of the newest text, file or poll; 0 if there is none.
sqlite::Result<std::int64_t> newest_time(sqlite::Connection& db, std::string_view conversation) {
    static const auto newest = "SELECT ts FROM message" + newest_shown();
    return TRY(db.first<std::int64_t>(newest, conversation)).value_or(0);
}

/// A message's two times: the one that determines its place in the chat, and the one by its author's clock.
struct TwoTimes {
    std::int64_t shown = 0;
    std::int64_t written = 0;
};

/// The newest message that somebody wrote within the last day. In groups, its record has the time; in other
/// chats, the conversation does.
sqlite::Result<std::optional<TwoTimes>> last_of_author(sqlite::Connection& db, const ConversationRow& chat,
                                                       const AccountId& author, std::int64_t now) {
    const auto last = TRY((db.first<std::tuple<std::int64_t, std::optional<Bytes>>>(
        "SELECT ts, rec FROM message WHERE conv = ? AND author = ? AND ts > ? ORDER BY ts DESC, id DESC "
        "LIMIT 1",
        chat.id, author, now - day)));
    if (!last)
        return std::nullopt;
    TwoTimes times{.shown = std::get<0>(*last), .written = chat.written_ts};
    if (chat.kind == ChatKind::Group) {
        const auto record = json::parse_object(text_of(std::get<1>(*last).value_or(Bytes())));
        times.written = record ? record->integer("ts").value_or(0) : 0;
    }
    return times.written <= now + clocks_differ ? std::optional(times) : std::nullopt;
}

/// Several lines that describe one change must stay in the order they were written.
sqlite::Result<std::int64_t> time_for_line(sqlite::Connection& db, std::string_view conversation) {
    const auto now = now_ms();
    const auto last = TRY(db.first<std::int64_t>(
        "SELECT ts FROM message WHERE conv = ? AND type = 'system' AND ts >= ? AND ts < ? "
        "ORDER BY ts DESC LIMIT 1",
        conversation, now, now + quick_exchange));
    return last ? *last + 1 : now;
}

/// Removes the newest messages of a chat, so many that others don't wait for long.
sqlite::Result<void> remove_some(sqlite::Connection& db, std::string_view conversation) {
    static const auto newest =
        MessageRow::select_sql() + " WHERE conv = ? ORDER BY ts DESC, id DESC LIMIT 200";
    for (const auto& message : TRY(db.all<MessageRow>(newest, conversation)))
        TRY(messages::remove(db, message));
    return {};
}

} // namespace

sqlite::Result<bool> make_direct(sqlite::Connection& db, const AccountId& own, const AccountId& peer) {
    const auto id = direct_conversation_id(own, peer);
    if (TRY(ConversationRow::get(db, id)))
        return false;
    TRY(set_left_over_aside(db, id));
    TRY(ConversationRow::make(id, ChatKind::Direct, peer, now_ms()).insert(db));
    return true;
}

sqlite::Result<void> update_preview(sqlite::Connection& db, std::string_view conversation) {
    static const auto newest = MessageRow::select_sql() + newest_shown();
    std::optional<std::string> preview;
    if (const auto message = TRY(db.first<MessageRow>(newest, conversation))) {
        std::optional<FileRow> file;
        if (message->file_id)
            file = TRY(FileRow::get(db, *message->file_id));
        preview = messages::preview(*message, file);
    }
    TRY(db.run("UPDATE conversation SET preview = ? WHERE id = ?", preview, conversation));
    return {};
}

sqlite::Result<std::int64_t> time_of_arrival(sqlite::Connection& db, const ConversationRow& conversation,
                                             const AccountId& author, std::int64_t written) {
    const auto now = now_ms();
    const auto newest = TRY(newest_time(db, conversation.id));
    const bool is_new = newest > now + quick_exchange && written > now - clocks_differ;
    const auto time = is_new ? newest + 1 : std::min(written, std::max(now, newest + 1));
    const auto last = TRY(last_of_author(db, conversation, author, now));
    return last && written > 0 && written < last->written
               ? std::min(time, last->shown - (last->written - written))
               : time;
}

sqlite::Result<void> mark_arrived(sqlite::Connection& db, const MessageRow& message, std::int64_t written) {
    const auto credible = written <= now_ms() + clocks_differ ? written : 0;
    TRY(db.run("UPDATE conversation SET lastTs = max(lastTs, ?), unread = unread + 1, "
               "writtenTs = max(writtenTs, ?) WHERE id = ?",
               message.ts, credible, message.conv));
    // A message that arrives late is placed above newer ones, and the preview stays the same.
    return update_preview(db, message.conv);
}

sqlite::Result<std::int64_t> time_to_write(sqlite::Connection& db, const ConversationRow& conversation,
                                           std::int64_t now) {
    const auto newest = TRY(newest_time(db, conversation.id));
    return std::max({now, newest + 1, conversation.written_ts + 1});
}

sqlite::Result<bool> shares_group(sqlite::Connection& db, std::string_view account) {
    return db.one<bool>("SELECT EXISTS (SELECT 1 FROM member m JOIN conversation c ON c.id = m.conv "
                        "WHERE m.account = ? AND NOT c.invite AND NOT c.\"left\")",
                        account);
}

sqlite::Result<void> add_system_message(sqlite::Connection& db, std::string_view conversation,
                                        std::string_view text) {
    MessageRow message;
    message.id = new_message_id();
    message.conv = conversation;
    message.ts = TRY(time_for_line(db, conversation));
    message.type = MessageKind::System;
    message.text = text;
    message.status = MessageStatus::Received;
    return message.insert(db);
}

std::int64_t next_time(ConversationRow& conversation, std::int64_t now) {
    conversation.heard_ts = std::max(now, credible_time(conversation.heard_ts) + 1);
    return conversation.heard_ts;
}

bool has_credible_time(const Envelope& change) { return change.ts <= now_ms() + day; }
std::int64_t credible_time(std::int64_t ts) { return ts <= now_ms() + day ? ts : 0; }

sqlite::Result<void> remove(sqlite::Connection& db, std::string_view conversation) {
    using Rows = std::pair<std::string_view, std::string_view>; // a table and the condition for its rows
    constexpr std::array rows{
        Rows{"reaction", "author IN (SELECT account FROM member WHERE conv = ?) "
                         "AND NOT EXISTS (SELECT 1 FROM message WHERE id = msg)"}, // they wait for theirs
        Rows{"member", "conv = ?"},
        Rows{"groupPerson", "conv = ?"},
        Rows{"groupNews", "conv = ?"},
        Rows{"groupWord", "conv = ?"},
        Rows{"deferred", "conv = ?"},
        Rows{"earlyRecord", "conv = ?"},
        Rows{"historyGap", "conv = ?"},
        Rows{"conversation", "id = ?"},
        Rows{"todo", "conv IN (SELECT id FROM todoList WHERE conv = ?)"},
        Rows{"todoList", "conv = ?"},
        Rows{"todo", "conv = ?"},
        Rows{"sharedNote", "conv = ?"},
        Rows{"noteCopy", "conv = ?"},
        Rows{"toldNote", "conv = ?"},
    };
    if (conversation.empty()) // an empty id stands for the user's private to-dos
        return {};
    const auto chat = TRY(ConversationRow::get(db, conversation));
    if (chat && chat->kind != ChatKind::Direct)
        TRY(gone_chats::remember(db, *chat));
    if (chat && chat->kind == ChatKind::Group)
        TRY(group_words::forget_waiting(db, conversation));
    for (const auto& [table, which] : rows)
        TRY(db.run(fmt::format("DELETE FROM {} WHERE {}", table, which), conversation));
    TRY(remove_some(db, conversation));
    return {};
}

sqlite::Result<bool> remove_some_left_over(sqlite::Connection& db) {
    // Steps from chat to chat, not from message to message.
    const auto gone = TRY(db.first<std::string>(
        "WITH RECURSIVE chat(name) AS (SELECT min(conv) FROM message UNION ALL "
        "SELECT (SELECT min(conv) FROM message WHERE conv > name) FROM chat WHERE name IS NOT NULL) "
        "SELECT name FROM chat WHERE name IS NOT NULL AND name NOT IN (SELECT id FROM conversation) LIMIT "
        "1"));
    if (!gone)
        return false;
    TRY(remove_some(db, *gone));
    return true;
}

sqlite::Result<void> set_left_over_aside(sqlite::Connection& db, std::string_view conversation) {
    for (const auto* table : {"message", "messageEdit", "poll", "pollVote"})
        TRY(db.run(fmt::format("UPDATE {} SET conv = '' WHERE conv = ?1 "
                               "AND NOT EXISTS (SELECT 1 FROM conversation WHERE id = ?1)",
                               table),
                   conversation));
    return {};
}

} // namespace velmo::conversations
