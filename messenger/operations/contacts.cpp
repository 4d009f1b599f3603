#include "messenger/contacts.h"

#include "core/ids.h"
#include "core/text.h"
#include "messenger/chats.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/engine/sending.h"
#include "messenger/records/conversations.h"
#include "messenger/records/names.h"
#include "messenger/transfers/content.h"

#include <algorithm>

/// What the user does with people they know. None of it is reported to those people.
namespace velmo {
namespace {

constexpr std::size_t longest_alias = 64;

void announce(MessengerState& state, const AccountId& account) {
    state.emit(events::ContactsChanged{account});
    state.emit(events::ConversationChanged{state.direct_conversation(account)});
}

/// Somebody met in a group, for whom everything needed to block them is stored.
sqlite::Result<ContactRow> stranger(sqlite::Connection& db, const AccountId& account) {
    ContactRow contact;
    contact.account = account;
    contact.ik = TRY(member_identity_key(db, account)).value_or(Bytes());
    contact.name = TRY(names::announced_name(db, account));
    if (contact.name.empty()) // nothing else names them if the user blocks them because of an invitation
        contact.name =
            TRY(db.first<std::string>("SELECT name FROM member WHERE account = ? AND name <> ''", account))
                .value_or(std::string());
    contact.added_at = now_ms();
    contact.stranger = true;
    return contact;
}

Result<> block(MessengerState& state, const AccountId& account) {
    if (account == state.account())
        return {};
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        auto contact = TRY(ContactRow::get(db, account));
        if (!contact)
            contact = TRY(stranger(db, account));
        if (contact->state == ContactState::Request || contact->state == ContactState::Pending)
            contact->stranger = true;
        contact->state = ContactState::Blocked;
        TRY(contact->upsert(db));
        return {};
    }));
    refresh_watch(state);
    announce(state, account);
    return {};
}

Result<> unblock(MessengerState& state, const AccountId& account) {
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(db.run("DELETE FROM contact WHERE account = ? AND state = 'blocked' AND stranger = 1", account));
        // Their name or photo may have changed. While they were blocked, such news was discarded.
        if (TRY(db.run("UPDATE contact SET state = 'active' WHERE account = ? AND state = 'blocked'",
                       account)) > 0) {
            auto question = state.envelope(EnvelopeType::Profile);
            question.state = "ask";
            TRY(queue_envelope(db, {account}, question));
        }
        return {};
    }));
    refresh_watch(state);
    state.wake_outbox();
    announce(state, account);
    return {};
}

Result<> delete_contact(MessengerState& state, const AccountId& account) {
    const auto direct = state.direct_conversation(account);
    const auto chats =
        TRY(state.store->write([&](sqlite::Connection& db) -> Result<std::vector<std::string>> {
            TRY(db.run("DELETE FROM contact WHERE account = ?", account));
            TRY(db.run("DELETE FROM profilePhoto WHERE account = ?", account));
            TRY(db.run("DELETE FROM knownPeer WHERE account = ?1 AND NOT EXISTS (SELECT 1 FROM member WHERE "
                       "account = ?1) "
                       "AND NOT EXISTS (SELECT 1 FROM groupPerson WHERE account = ?1)",
                       account));
            // This doesn't include their request, which the server may redeliver and which would bring them
            // back.
            TRY(db.run("DELETE FROM tombstone WHERE author = ? AND conv NOT LIKE 'g:%' AND conv <> ''",
                       account));
            auto chats = TRY(db.all<std::string>(
                "SELECT id FROM conversation WHERE peer = ? AND kind IN ('direct', 'secret')", account));
            if (std::ranges::find(chats, direct) == chats.end())
                chats.push_back(direct);
            for (const auto& chat : chats)
                TRY(conversations::remove(db, chat));
            return chats;
        }));
    refresh_watch(state);
    state.emit(events::ContactsChanged{account});
    state.emit(events::PhotoChanged{account});
    for (const auto& chat : chats)
        state.emit(events::ConversationRemoved{chat});
    content::tidy(state);
    return {};
}

Result<> set_alias(MessengerState& state, const AccountId& account, std::optional<std::string> alias) {
    if (alias)
        alias = text::clip(text::trim(*alias), longest_alias);
    if (alias && text::is_blank(*alias))
        alias.reset();
    const auto changed = TRY(state.store->write([&](sqlite::Connection& db) {
        return db.run("UPDATE contact SET alias = ? WHERE account = ?", alias, account);
    }));
    if (changed > 0)
        announce(state, account);
    return {};
}

Result<std::string> direct_chat(MessengerState& state, const AccountId& account) {
    const bool created = TRY(state.store->write([&](sqlite::Connection& db) -> Result<bool> {
        const auto contact = TRY(ContactRow::get(db, account));
        if (!contact || contact->state != ContactState::Active)
            return std::unexpected(MessengerError::NotAContact);
        return TRY(conversations::make_direct(db, state.account(), account));
    }));
    auto chat = state.direct_conversation(account);
    if (created)
        state.emit(events::ConversationChanged{chat});
    return chat;
}

} // namespace

Operation<> operations::block(Messenger& messenger, AccountId account) {
    return in_turn(messenger.state(), velmo::block, std::move(account));
}
Operation<> operations::unblock(Messenger& messenger, AccountId account) {
    return in_turn(messenger.state(), velmo::unblock, std::move(account));
}
Operation<> operations::delete_contact(Messenger& messenger, AccountId account) {
    return in_turn(messenger.state(), velmo::delete_contact, std::move(account));
}
Operation<> operations::set_alias(Messenger& messenger, AccountId account, std::optional<std::string> alias) {
    return at_once(messenger.state(), velmo::set_alias, std::move(account), std::move(alias));
}
Operation<std::string> operations::direct_chat(Messenger& messenger, AccountId account) {
    return at_once(messenger.state(), velmo::direct_chat, std::move(account));
}

} // namespace velmo
