#include "core/base64url.h"
#include "core/contact_link.h"
#include "core/ids.h"
#include "messenger/contacts.h"
#include "messenger/engine/introductions.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/engine/sending.h"
#include "messenger/records/contact_requests.h"
#include "messenger/records/conversations.h"
#include "messenger/records/names.h"
#include "messenger/views/person.h"

#include <algorithm>

/// How two people become contacts: links, requests and answers.
namespace velmo {
namespace {

/// Makes somebody a contact who has sent a request. Returns whether the chat with them is new.
sqlite::Result<bool> accept(MessengerState& state, sqlite::Connection& db, ContactRow& contact) {
    contact.state = ContactState::Active;
    TRY(contact.upsert(db));
    const bool chat_created = TRY(conversations::make_direct(db, state.account(), contact.account));
    TRY(contacts::queue_accept(state, db, contact.account));
    return chat_created;
}

void announce(MessengerState& state, const AccountId& account, bool chat_created) {
    refresh_watch(state);
    state.emit(events::ContactsChanged{account});
    if (chat_created)
        state.emit(events::ConversationChanged{state.direct_conversation(account)});
    state.wake_outbox();
}

struct Added {
    Person person;
    bool chat_created = false;
};

Result<Added> add(MessengerState& state, sqlite::Connection& db, const ContactLink& link) {
    auto contact = TRY(ContactRow::get(db, link.account));
    const bool has_other_key = contact && !std::ranges::equal(contact->ik, link.key);
    // The link comes from the person themselves, while a waiting request only comes from the server.
    if (!contact || (has_other_key && contact->state == ContactState::Request)) {
        contact.emplace();
        contact->account = link.account;
        contact->ik = {link.key.begin(), link.key.end()};
        contact->name = TRY(names::announced_name(db, link.account));
        contact->state = ContactState::Pending;
        contact->added_at = now_ms();
        TRY(contact->upsert(db));
    } else if (has_other_key && contact->state == ContactState::Pending) {
        // One of the two links is wrong, and the user relies on the newer one.
        contact->ik = {link.key.begin(), link.key.end()};
        TRY(contact->upsert(db));
    }
    if (contact->state == ContactState::Blocked)
        return std::unexpected(MessengerError::Blocked);
    Added added;
    if (contact->state == ContactState::Request)
        added.chat_created = TRY(accept(state, db, *contact));
    else if (contact->state == ContactState::Pending)
        TRY(contacts::queue_request(state, db, link));
    added.person = TRY(load_person(state, db, *contact));
    return added;
}

Result<Person> add_contact(MessengerState& state, const std::string& text) {
    const auto link = parse_contact_link(text);
    if (!link)
        return std::unexpected(MessengerError::BadLink);
    if (link->account == state.account())
        return std::unexpected(MessengerError::OwnLink);
    auto added = TRY(state.store->write([&](sqlite::Connection& db) { return add(state, db, *link); }));
    announce(state, link->account, added.chat_created);
    return std::move(added.person);
}

Result<> accept_request(MessengerState& state, const AccountId& account) {
    enum class Outcome : std::uint8_t { NoRequest, Accepted, ChatCreated };
    const auto outcome = TRY(state.store->write([&](sqlite::Connection& db) -> Result<Outcome> {
        auto contact = TRY(ContactRow::get(db, account));
        if (!contact || contact->state != ContactState::Request)
            return Outcome::NoRequest;
        return TRY(accept(state, db, *contact)) ? Outcome::ChatCreated : Outcome::Accepted;
    }));
    if (outcome != Outcome::NoRequest)
        announce(state, account, outcome == Outcome::ChatCreated);
    return {};
}

Result<> decline_request(MessengerState& state, const AccountId& account) {
    const auto deleted = TRY(state.store->write([&](sqlite::Connection& db) {
        return db.run("DELETE FROM contact WHERE account = ? AND state = 'request'", account);
    }));
    if (deleted > 0)
        state.emit(events::ContactsChanged{account});
    return {};
}

Result<> cancel_request(MessengerState& state, const AccountId& account) {
    const auto deleted = TRY(state.store->write([&](sqlite::Connection& db) -> Result<std::int64_t> {
        const auto deleted =
            TRY(db.run("DELETE FROM contact WHERE account = ? AND state = 'pending'", account));
        if (deleted > 0)
            TRY(db.run("DELETE FROM outbox WHERE \"to\" = ? "
                       "AND CAST(envelope AS TEXT) ->> 'type' = 'contact-request'",
                       account));
        return deleted;
    }));
    if (deleted > 0) {
        refresh_watch(state);
        state.emit(events::ContactsChanged{account});
    }
    return {};
}

Result<> new_contact_link(MessengerState& state) {
    return state.store->write([](sqlite::Connection& db) -> Result<> {
        TRY(Store::set_meta(db, "intro", random_bytes<16>()));
        TRY(db.run("DELETE FROM meta WHERE key = 'passes'"));
        return {};
    });
}

Result<std::string> new_one_time_link(MessengerState& state) {
    const ContactLink link{
        .account = state.account(), .key = state.identity.x25519_public(), .intro = random_bytes<16>()};
    TRY(state.store->write(
        [&](sqlite::Connection& db) { return contacts::add_pass(db, b64url(link.intro), now_ms()); }));
    return format_contact_link(link, state.host);
}

} // namespace

Operation<Person> operations::add_contact(Messenger& messenger, std::string link) {
    return in_turn(messenger.state(), velmo::add_contact, std::move(link));
}
Operation<> operations::accept_request(Messenger& messenger, AccountId account) {
    return in_turn(messenger.state(), velmo::accept_request, std::move(account));
}
Operation<> operations::decline_request(Messenger& messenger, AccountId account) {
    return in_turn(messenger.state(), velmo::decline_request, std::move(account));
}
Operation<> operations::cancel_request(Messenger& messenger, AccountId account) {
    return in_turn(messenger.state(), velmo::cancel_request, std::move(account));
}
Operation<> operations::new_contact_link(Messenger& messenger) {
    return at_once(messenger.state(), velmo::new_contact_link);
}
Operation<std::string> operations::new_one_time_link(Messenger& messenger) {
    return at_once(messenger.state(), velmo::new_one_time_link);
}

} // namespace velmo
