#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/chats.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/sending.h"
#include "messenger/groups/change.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"

#include <algorithm>

/// Secret chats, and how long messages are kept.
namespace velmo {
namespace {

std::int64_t clamped(std::int64_t timer) { return std::clamp<std::int64_t>(timer, 0, longest_timer); }

/// Tells the other person in a chat between two people.
sqlite::Result<void> queue_settings(MessengerState& state, sqlite::Connection& db,
                                    const ConversationRow& chat) {
    auto settings = state.envelope(EnvelopeType::Conv);
    settings.ts = chat.roster_ts;
    settings.conv = chat.id;
    settings.conv_kind = chat.kind.text();
    settings.timer = chat.timer;
    return queue_envelope(db, TRY(recipients(db, chat)), settings);
}

Result<std::string> start_secret_chat(MessengerState& state, const AccountId& account, std::int64_t timer) {
    auto chat = ConversationRow::make("s:" + new_message_id(), ChatKind::Secret, account, now_ms());
    chat.timer = clamped(timer);
    chat.roster_ts = conversations::next_time(chat, state.timestamp());
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        const auto contact = TRY(ContactRow::get(db, account));
        if (!contact || contact->state != ContactState::Active)
            return std::unexpected(MessengerError::NotAContact);
        TRY(chat.insert(db));
        TRY(queue_settings(state, db, chat));
        return {};
    }));
    state.emit(events::ConversationChanged{chat.id});
    state.wake_outbox();
    return chat.id;
}

Result<> set_group_timer(MessengerState& state, const std::string& group, std::int64_t timer) {
    return groups::change(state, group,
                          [timer](sqlite::Connection&, Envelope& record, const Member& self) -> Result<> {
                              if (!groups::may_manage(*record.members, self))
                                  return std::unexpected(MessengerError::NotAllowed);
                              record.timer = timer;
                              return {};
                          });
}

Result<> set_timer(MessengerState& state, const std::string& id, std::int64_t seconds) {
    const auto timer = clamped(seconds);
    if (conversation_kind(id) == ChatKind::Group)
        return set_group_timer(state, id, timer);
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        auto chat = TRY(ConversationRow::get(db, id));
        if (!chat)
            return std::unexpected(MessengerError::UnknownConversation);
        chat->timer = timer;
        chat->roster_ts = conversations::next_time(*chat, state.timestamp());
        TRY(chat->upsert(db));
        TRY(conversations::add_system_message(db, id, conversations::timer_line(timer)));
        TRY(queue_settings(state, db, *chat));
        return {};
    }));
    outgoing::announce(state, id);
    return {};
}

} // namespace

Operation<std::string> operations::start_secret_chat(Messenger& messenger, AccountId account,
                                                     std::int64_t timer) {
    return in_turn(messenger.state(), velmo::start_secret_chat, std::move(account), timer);
}
Operation<> operations::set_timer(Messenger& messenger, std::string conversation, std::int64_t seconds) {
    return in_turn(messenger.state(), velmo::set_timer, std::move(conversation), seconds);
}

} // namespace velmo
