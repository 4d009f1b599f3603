#include "messenger/records/conversations.h"

#include "core/ids.h"
#include "messenger/engine/state.h"
#include "messenger/records/gone_chats.h"
#include "messenger/records/messages.h"

#include <array>

namespace velmo::conversations {
namespace {

constexpr std::string_view newest_shown =
    " WHERE conv = ? AND type IN ('text', 'file', 'poll') ORDER BY ts DESC, id DESC LIMIT 1";

} // namespace

sqlite::Result<bool> make_direct(sqlite::Connection& db, const AccountId& own, const AccountId& peer) {
    const auto id = direct_conversation_id(own, peer);
    if (TRY(ConversationRow::get(db, id)))
        return false;
    TRY(ConversationRow::make(id, ChatKind::Direct, peer, now_ms()).insert(db));
    return true;
}

sqlite::Result<void> update_preview(sqlite::Connection& db, std::string_view conversation) {
    static const auto newest = MessageRow::select_sql() + std::string(newest_shown);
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

sqlite::Result<std::optional<std::int64_t>> last_message_ts(sqlite::Connection& db,
                                                            std::string_view conversation) {
    static const auto newest = "SELECT ts FROM message" + std::string(newest_shown);
    return db.first<std::int64_t>(newest, conversation);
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
    message.ts = now_ms();
    message.type = MessageKind::System;
    message.text = text;
    message.status = MessageStatus::Received;
    return message.insert(db);
}

std::int64_t next_time(MessengerState& state, ConversationRow& conversation) {
    conversation.heard_ts = std::max(state.timestamp(now_ms()), conversation.heard_ts + 1);
    return conversation.heard_ts;
}

bool has_credible_time(const Envelope& change) {
    constexpr std::int64_t day = 24LL * 60 * 60 * 1000;
    return change.ts <= now_ms() + day;
}

sqlite::Result<void> remove(sqlite::Connection& db, std::string_view conversation) {
    using Rows = std::pair<std::string_view, std::string_view>; // a table, and which of its rows
    constexpr std::array rows{
        Rows{"meta", "key IN (SELECT 'got.' || fileId FROM message WHERE conv = ? AND fileId IS NOT NULL)"},
        Rows{"file", "id IN (SELECT fileId FROM message WHERE conv = ? AND fileId IS NOT NULL)"},
        Rows{"reaction", "msg IN (SELECT id FROM message WHERE conv = ?)"},
        Rows{"outbox", "parked = 1 AND msgId IN (SELECT id FROM message WHERE conv = ?)"},
        Rows{"messageEdit", "msg IN (SELECT id FROM message WHERE conv = ?)"},
        Rows{"poll", "msg IN (SELECT id FROM message WHERE conv = ? AND type = 'poll')"},
        Rows{"pollVote", "msg IN (SELECT id FROM message WHERE conv = ? AND type = 'poll')"},
        Rows{"message", "conv = ?"},
        Rows{"member", "conv = ?"},
        Rows{"groupPerson", "conv = ?"},
        Rows{"groupNews", "conv = ?"},
        Rows{"conversation", "id = ?"},
        Rows{"todo", "conv IN (SELECT id FROM todoList WHERE conv = ?)"},
        Rows{"todoList", "conv = ?"},
        Rows{"todo", "conv = ?"},
        Rows{"sharedNote", "conv = ?"},
    };
    if (conversation.empty()) // that is where the user's private to-dos are
        return {};
    const auto chat = TRY(ConversationRow::get(db, conversation));
    if (chat && chat->kind != ChatKind::Direct)
        TRY(gone_chats::remember(db, *chat));
    for (const auto& [table, which] : rows)
        TRY(db.run(fmt::format("DELETE FROM {} WHERE {}", table, which), conversation));
    return {};
}

} // namespace velmo::conversations
