#pragma once
#include "core/base64url.h"
#include "core/group_record.h"
#include "core/ids.h"
#include "core/sealing.h"
#include "messenger/engine/state.h"
#include "messenger/intake/message_intake.h"
#include "messenger/tests/user.h"
#include "store/rows.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/use_future.hpp>

#include <gmock/gmock.h>

namespace velmo {

/// Ada and the messages that reach her: each is sealed by its sender and processed as if the server had
/// delivered it. She isn't connected.
struct IntakeTest : testing::Test {
    struct Person {
        Identity identity = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
        const AccountId& account = identity.account();
    };

    User ada;
    MessengerState& state = ada->state();
    Person ben, eve;
    const std::string chat = state.direct_conversation(ben.account);

    template <class Body> auto write(Body body) { return state.store->write(std::move(body)).value(); }
    template <class Body> auto read(Body body) { return state.store->read(std::move(body)).value(); }

    void know(const Person& person, ContactState contact_state) {
        const auto& key = person.identity.x25519_public();
        const ContactRow contact{
            .account = person.account, .ik = {key.begin(), key.end()}, .name = "Ben", .state = contact_state};
        write([&](sqlite::Connection& db) { return contact.upsert(db); });
    }
    /// Creates a group with Ada and these people.
    void form_group(
        const std::string& id, const std::vector<const Person*>& members,
        const std::function<void(ConversationRow&)>& change = [](auto&) {}) {
        auto group = ConversationRow::make(id, ChatKind::Group, std::nullopt, 1);
        group.title = "Club";
        change(group);
        write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(group.insert(db));
            for (const auto* person : members) {
                const auto& key = person->identity.x25519_public();
                const MemberRow member{
                    .conv = id, .account = person->account, .ik = {key.begin(), key.end()}};
                TRY(member.insert(db));
            }
            return {};
        });
    }

    static Envelope text(std::string conversation, std::string words) {
        auto envelope = Envelope::make(EnvelopeType::Text);
        envelope.conv = std::move(conversation);
        envelope.text = std::move(words);
        return envelope;
    }
    static void sign(Envelope& envelope, const Person& author) {
        const auto record = record_body(envelope, author.account)->sign(author.identity);
        envelope.sig = b64url(record.signature);
        envelope.spk = b64url(record.public_key);
    }

    link_event::Message sealed(const Person& from, std::string_view content, std::string kind = "msg") {
        return {.from = from.account,
                .kind = std::move(kind),
                .body = seal_message(bytes_of(content), from.identity, state.identity.x25519_public(),
                                     ada.account())
                            .value(),
                .mid = std::to_string(++m_last_mid),
                .ts = now_ms()};
    }
    void receive(std::vector<link_event::Message> messages) {
        asio::co_spawn(state.executor, m_intake.process(std::move(messages)), asio::use_future).get();
    }
    /// People sign what they say in a group.
    void receive(const Person& from, Envelope envelope, std::string kind = "msg") {
        if (!envelope.sig && record_body(envelope, from.account))
            sign(envelope, from);
        receive({sealed(from, envelope.to_json(), std::move(kind))});
    }
    void take_kept() { asio::co_spawn(state.executor, m_intake.take_kept(), asio::use_future).get(); }

    std::optional<MessageRow> message(std::string_view id) {
        return read([&](sqlite::Connection& db) { return MessageRow::get(db, id); });
    }
    std::optional<ConversationRow> conversation(std::string_view id) {
        return read([&](sqlite::Connection& db) { return ConversationRow::get(db, id); });
    }
    std::optional<ContactRow> contact(const Person& person) {
        return read([&](sqlite::Connection& db) { return ContactRow::get(db, person.account); });
    }
    int count(const std::string& table) {
        return read([&](sqlite::Connection& db) { return db.one<int>("SELECT count(*) FROM " + table); });
    }

private:
    MessageIntake m_intake{state.shared_from_this()};
    int m_last_mid = 0;
};

} // namespace velmo
