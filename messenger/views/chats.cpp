#include "messenger/chats.h"

#include "messenger/engine/read.h"
#include "messenger/engine/typing.h"
#include "messenger/records/names.h"

namespace velmo::views {
namespace {

using Names = std::map<AccountId, std::string>;

std::string title_of(const ConversationRow& chat, const Names& names) {
    const bool is_group = chat.kind == ChatKind::Group;
    if (is_group && chat.title && !chat.title->empty())
        return *chat.title;
    if (chat.peer && !(is_group && chat.title)) {
        if (const auto& name = names.at(*chat.peer); !name.empty())
            return name;
    }
    return is_group ? "Group" : "Unknown";
}

/// Reads the names for all chats at once.
sqlite::Result<std::vector<ChatEntry>> entries(MessengerState& state, sqlite::Connection& db,
                                               std::vector<ConversationRow> chats) {
    std::vector<AccountId> peers;
    for (const auto& chat : chats)
        if (chat.peer)
            peers.push_back(*chat.peer);
    const auto names = TRY(names::display_names(db, peers));

    std::vector<ChatEntry> entries;
    entries.reserve(chats.size());
    for (auto& chat : chats) {
        const auto mentions =
            TRY(db.one<std::int64_t>("SELECT count(*) FROM message INDEXED BY message_unread "
                                     "WHERE conv = ? AND status = 'received' "
                                     "AND mentionsMe = 1",
                                     chat.id));
        entries.push_back({.id = std::move(chat.id),
                           .kind = chat.kind,
                           .title = title_of(chat, names),
                           .peer = chat.peer,
                           .preview = std::move(chat.preview),
                           .last_ts = chat.last_ts,
                           .unread = chat.unread,
                           .mentions = mentions,
                           .timer = chat.timer,
                           .online = chat.peer && state.presence.is_online(*chat.peer),
                           .muted = chat.muted,
                           .invite = chat.invite});
    }
    return entries;
}

} // namespace

Result<std::vector<ChatEntry>> chat_list(const Messenger& messenger) {
    return read(messenger, "the chat list",
                [](MessengerState& state, sqlite::Connection& db) -> Result<std::vector<ChatEntry>> {
                    static const auto chats =
                        ConversationRow::select_sql() + " WHERE invite = 0 ORDER BY lastTs DESC, id";
                    return TRY(entries(state, db, TRY(db.all<ConversationRow>(chats))));
                });
}

std::optional<ChatEntry> chat_entry(const Messenger& messenger, std::string_view conversation) {
    return read(messenger, "a chat",
                [&](MessengerState& state, sqlite::Connection& db) -> Result<std::optional<ChatEntry>> {
                    auto chat = TRY(ConversationRow::get(db, conversation));
                    if (!chat)
                        return std::nullopt;
                    return std::move(TRY(entries(state, db, {std::move(*chat)})).front());
                })
        .value_or(std::nullopt);
}

std::vector<AccountId> typing_in(const Messenger& messenger, std::string_view conversation) {
    return messenger.state().typing.typing_in(conversation);
}

} // namespace velmo::views
