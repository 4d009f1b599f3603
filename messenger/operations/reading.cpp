#include "core/envelope.h"
#include "messenger/chats.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/own_status.h"
#include "messenger/engine/receipts.h"
#include "messenger/engine/sending.h"

#include <map>

/// What the user does in a chat apart from writing.
namespace velmo {
namespace {

using MessagesByAuthor = std::map<AccountId, std::vector<std::string>>;

/// The messages that are marked as read by this, with the oldest first.
sqlite::Result<MessagesByAuthor> take_unread(sqlite::Connection& db, const std::string& conversation) {
    TRY(db.run("UPDATE conversation SET unread = 0 WHERE id = ?", conversation));
    MessagesByAuthor unread;
    TRY((db.each<std::tuple<AccountId, std::string>>(
        [&](auto&& message) { unread[std::get<0>(message)].push_back(std::move(std::get<1>(message))); },
        "SELECT author, id FROM message INDEXED BY message_unread "
        "WHERE conv = ? AND status = 'received' ORDER BY ts, id",
        conversation)));
    TRY(db.run("UPDATE message INDEXED BY message_unread SET status = 'seen' "
               "WHERE conv = ? AND status = 'received'",
               conversation));
    return unread;
}

Result<> mark_read(MessengerState& state, const std::string& conversation) {
    const auto unread =
        TRY(state.store->write([&](sqlite::Connection& db) { return take_unread(db, conversation); }));
    for (const auto& [author, messages] : unread)
        if (!author.empty()) // otherwise it is one of velmo's own lines
            state.receipts.add(author, conversation, MessageStatus::Read, messages);
    state.receipts.send_soon(state);
    state.emit(events::ConversationChanged{conversation});
    if (!unread.empty())
        state.emit(events::MessagesChanged{conversation});
    return {};
}

Result<> set_muted(MessengerState& state, const std::string& conversation, bool muted) {
    const bool changed = TRY(state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        const auto row = TRY(ConversationRow::get(db, conversation));
        if (!row)
            return std::unexpected(MessengerError::UnknownConversation);
        if (row->muted == muted)
            return false;
        TRY(db.run("UPDATE conversation SET muted = ? WHERE id = ?", muted, conversation));
        return true;
    }));
    if (changed)
        state.emit(events::ConversationChanged{conversation});
    return {};
}

/// Tells a few people at a time and waits for the server's answers. Otherwise, in a large group, the message
/// itself would have to wait behind all these typing notices.
awaitable<void> tell(std::shared_ptr<MessengerState> state, std::vector<AccountId> people, Envelope notice) {
    constexpr std::size_t at_once = 8;
    for (std::size_t i = 0; i < people.size(); ++i)
        if ((i + 1) % at_once == 0)
            co_await send_and_wait(state, people[i], notice);
        else
            send_now(*state, people[i], notice);
}

Result<> send_typing(MessengerState& state, const std::string& conversation) {
    if (status::mine(state).state == StatusState::Invisible)
        return {};
    auto others = TRY(state.store->read([&](sqlite::Connection& db) -> Result<std::vector<AccountId>> {
        const auto row = TRY(ConversationRow::get(db, conversation));
        return row ? TRY(readers(db, *row)) : std::vector<AccountId>();
    }));
    auto notice = state.envelope(EnvelopeType::Typing);
    notice.conv = conversation;
    state.spawn(tell(state.shared_from_this(), std::move(others), std::move(notice)));
    return {};
}

} // namespace

Operation<> operations::mark_read(Messenger& messenger, std::string conversation) {
    return in_turn(messenger.state(), velmo::mark_read, std::move(conversation));
}
Operation<> operations::set_muted(Messenger& messenger, std::string conversation, bool muted) {
    return in_turn(messenger.state(), velmo::set_muted, std::move(conversation), muted);
}
Operation<> operations::send_typing(Messenger& messenger, std::string conversation) {
    return at_once(messenger.state(), velmo::send_typing, std::move(conversation));
}

} // namespace velmo
