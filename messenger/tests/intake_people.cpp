#include "core/envelope.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/engine/proven_keys.h"
#include "messenger/engine/typing.h"
#include "messenger/intake/handlers.h"
#include "messenger/records/names.h"
#include "messenger/tests/intake.h"

/// Strangers who want to become contacts, and what contacts say about themselves.
namespace velmo {
namespace {

struct IntakePeopleTest : IntakeTest {
    const Bytes intro = read([](sqlite::Connection& db) { return Store::get_meta(db, "intro"); }).value();

    Envelope request(const Person& from) {
        auto envelope = Envelope::make(EnvelopeType::ContactRequest);
        envelope.account = from.account;
        envelope.ik = b64url(from.identity.x25519_public());
        envelope.intro = b64url(intro);
        envelope.name = "Ben";
        return envelope;
    }
    /// The types of the envelopes queued for somebody.
    std::vector<EnvelopeType> queued_for(const Person& person) {
        const auto envelopes = read([&](sqlite::Connection& db) {
            return db.all<Bytes>("SELECT envelope FROM outbox WHERE \"to\" = ?", person.account);
        });
        std::vector<EnvelopeType> types;
        types.reserve(envelopes.size());
        for (const auto& envelope : envelopes)
            types.push_back(Envelope::from_json(envelope)->type);
        return types;
    }
};

TEST_F(IntakePeopleTest, RefusesRequestsInTheNameOfOthers) {
    const struct {
        std::string what;
        std::function<void(Envelope&)> change;
        bool taken;
    } cases[] = {
        {"another account", [&](Envelope& request) { request.account = eve.account; }, false},
        {"no account", [](Envelope& request) { request.account.reset(); }, false},
        {"another key", [&](Envelope& request) { request.ik = b64url(eve.identity.x25519_public()); }, false},
        {"a short key", [](Envelope& request) { request.ik->resize(40); }, false},
        {"no link", [](Envelope& request) { request.intro.reset(); }, false},
        {"a damaged link", [](Envelope& request) { request.intro = "!"; }, false},
        {"an old link", [](Envelope& request) { request.intro = b64url(Bytes(16)); }, false},
        {"an endless name", [](Envelope& request) { request.name = std::string(100, 'x'); }, true},
    };
    for (const auto& test : cases) {
        auto forged = request(ben);
        test.change(forged);
        receive(ben, forged);
        EXPECT_EQ(contact(ben).has_value(), test.taken) << test.what;
    }
    EXPECT_EQ(contact(ben)->state, ContactState::Request);
    EXPECT_EQ(contact(ben)->name, std::string(64, 'x'));
    ada.expect<events::ContactsChanged>();
    const auto event = ada.expect<events::MessageArrived>();
    EXPECT_TRUE(event.request);
    EXPECT_EQ(event.open, "");
}

TEST_F(IntakePeopleTest, ADeclinedRequestDoesntComeBack) {
    const auto once = request(ben);
    receive(ben, once);
    write([&](sqlite::Connection& db) { return db.run("DELETE FROM contact"); });
    receive(ben, once);
    EXPECT_FALSE(contact(ben));
    receive(ben, request(ben));
    EXPECT_TRUE(contact(ben)) << "they may ask anew";
    ASSERT_TRUE(operations::delete_contact(ada, ben.account).wait());
    receive(ben, once);
    EXPECT_FALSE(contact(ben));
}

TEST_F(IntakePeopleTest, AskingEachOtherNeedsNoAnswer) {
    know(ben, ContactState::Pending);
    receive(ben, request(ben));
    EXPECT_EQ(contact(ben)->state, ContactState::Active);
    EXPECT_TRUE(conversation(chat));
    EXPECT_EQ(queued_for(ben), std::vector{EnvelopeType::ContactAccept});
    ada.expect<events::ContactsChanged>();
    EXPECT_EQ(ada.expect<events::ConversationChanged>().conversation, chat);
    const auto event = ada.expect<events::MessageArrived>();
    EXPECT_EQ(event.body, "Accepted your contact request");
    EXPECT_EQ(event.open, chat);
    EXPECT_FALSE(event.request);
}

TEST_F(IntakePeopleTest, WhoIsUnblockedIsAskedForTheirNameOfToday) {
    know(ben, ContactState::Active);
    ASSERT_TRUE(operations::block(ada, ben.account).wait());
    ASSERT_TRUE(operations::unblock(ada, ben.account).wait());
    EXPECT_EQ(queued_for(ben), std::vector{EnvelopeType::Profile});
    auto question = Envelope::make(EnvelopeType::Profile);
    question.state = "ask";
    receive(ben, question);
    EXPECT_EQ(queued_for(ben).size(), 2) << "also by people without a photo";
}

TEST_F(IntakePeopleTest, AnAcceptanceCountsOnlyFromWhomAdaAsked) {
    auto acceptance = Envelope::make(EnvelopeType::ContactAccept);
    acceptance.name = "Benjamin";
    receive(ben, acceptance);
    EXPECT_FALSE(contact(ben));

    know(ben, ContactState::Request);
    receive(ben, acceptance);
    EXPECT_EQ(contact(ben)->state, ContactState::Request);

    // Somebody else is using Ben's account.
    know(ben, ContactState::Pending);
    Person impostor;
    form_group("g:club", {&ben});
    write([&](sqlite::Connection& db) {
        const auto& key = impostor.identity.x25519_public();
        return db.run("UPDATE member SET ik = ?", Bytes(key.begin(), key.end()));
    });
    for (const auto& group : {std::optional<std::string>(), std::optional<std::string>("g:club")}) {
        auto said = acceptance;
        said.conv = group;
        auto forged = sealed(impostor, said.to_json());
        forged.from = ben.account;
        receive({forged});
        EXPECT_EQ(contact(ben)->state, ContactState::Pending);
    }

    receive(ben, acceptance);
    EXPECT_EQ(contact(ben)->state, ContactState::Active);
    EXPECT_EQ(contact(ben)->name, "Benjamin");
    EXPECT_EQ(ada.expect<events::MessageArrived>().open, chat);
}

TEST_F(IntakePeopleTest, WhatTheServerRepeatsBringsNothingBack) {
    know(ben, ContactState::Pending);
    const auto acceptance = Envelope::make(EnvelopeType::ContactAccept);
    const auto hello = text(chat, "Hello");
    auto named = Envelope::make(EnvelopeType::Profile);
    named.name = "Ben";
    auto renamed = Envelope::make(EnvelopeType::Profile);
    renamed.name = "Benjamin";
    const std::vector all{acceptance, hello, named, renamed};
    for (const auto& envelope : all)
        receive(ben, envelope);
    ASSERT_TRUE(operations::delete_chat(ada, chat).wait());
    for (const auto& envelope : all)
        receive(ben, envelope);
    EXPECT_FALSE(conversation(chat));
    EXPECT_EQ(contact(ben)->name, "Benjamin");

    // Eventually the server gives up, and nothing has to be remembered any more.
    write([](sqlite::Connection& db) { return effects::forget(db, now_ms() - 1000); });
    EXPECT_EQ(count("tombstone"), 4);
    write([](sqlite::Connection& db) { return effects::forget(db, now_ms() + 1000); });
    EXPECT_EQ(count("tombstone"), 0);
    receive(ben, text(chat, "Hello again"));
    ASSERT_TRUE(operations::delete_chat(ada, chat).wait());
    ASSERT_TRUE(operations::delete_contact(ada, ben.account).wait());
    EXPECT_EQ(count("tombstone"), 0);
}

TEST_F(IntakePeopleTest, StrangersCanOnlySendRequests) {
    for (const bool has_asked : {false, true}) {
        if (has_asked)
            know(ben, ContactState::Request);
        for (std::uint8_t type = 1; type < envelope_types; ++type) {
            auto envelope = Envelope::make(static_cast<EnvelopeType>(type));
            envelope.conv = chat;
            envelope.text = envelope.name = "Hello";
            envelope.state = "online";
            receive(ben, envelope);
        }
        for (const auto* table : {"conversation", "message", "deferred", "tombstone"})
            EXPECT_EQ(count(table), 0) << table;
        EXPECT_FALSE(state.presence.status_of(ben.account));
        EXPECT_TRUE(state.typing.typing_in(chat).empty());
    }
    EXPECT_EQ(contact(ben)->name, "Ben");
}

TEST_F(IntakePeopleTest, ContactsCanChangeTheirName) {
    know(ben, ContactState::Active);
    auto profile = Envelope::make(EnvelopeType::Profile);
    profile.name = "Benjamin";
    receive(ben, profile);
    EXPECT_EQ(contact(ben)->name, "Benjamin");
    EXPECT_EQ(ada.expect<events::ContactsChanged>().account, ben.account);

    profile = Envelope::make(EnvelopeType::Profile);
    profile.name = "ignored";
    profile.state = "ask";
    receive(ben, profile);
    EXPECT_EQ(contact(ben)->name, "Benjamin");
}

/// The waiting request contained another name.
TEST_F(IntakePeopleTest, WhoAcceptsHearsTheUsersNameOfToday) {
    know(ben, ContactState::Pending);
    receive(ben, Envelope::make(EnvelopeType::ContactAccept));
    EXPECT_EQ(queued_for(ben), std::vector{EnvelopeType::Profile});
}

/// Groups name different keys for Eve, and whoever listed a key of their own may run the server as well.
TEST_F(IntakePeopleTest, OnlyMembersThemselvesProveTheirKeys) {
    const Person other{Identity::from_keys(eve.identity.seed(), Secret<32>::random())}; // the same account
    form_group("g:1", {&eve});
    form_group("g:2", {&other});
    const auto name_after = [&](const std::optional<Identity>& proves) {
        auto profile = Envelope::make(EnvelopeType::Profile);
        profile.name = profile.id;
        if (proves)
            proven_keys::attach_proof(profile, *proves);
        receive(other, profile);
        return read([&](sqlite::Connection& db) {
                   return names::announced_names(db, {eve.account});
               })[eve.account] == profile.id;
    };
    EXPECT_FALSE(name_after({}));
    EXPECT_FALSE(name_after(ben.identity));
    EXPECT_FALSE(name_after(eve.identity)) << "another key";
    EXPECT_TRUE(name_after(other.identity));
    EXPECT_EQ(ada.find<Bytes>("SELECT DISTINCT ik FROM member").size(), 1);
}

TEST_F(IntakePeopleTest, ReadsAndClipsTheStatusOfAContact) {
    know(ben, ContactState::Active);
    auto status = Envelope::make(EnvelopeType::Status);
    status.state = "dnd";
    status.text = " " + std::string(200, 'x');
    status.emoji = "🌴🌊";
    status.until = 5;
    receive(ben, status, "eph");
    const PeerStatus expected{StatusState::Dnd, std::string(128, 'x'), "🌴", 5};
    EXPECT_EQ(ada.expect<events::ContactStatus>().status, expected);
    EXPECT_EQ(state.presence.status_of(ben.account), expected);

    for (const auto* word : {"invisible", "away", ""}) {
        status.state = word;
        receive(ben, status, "eph");
        EXPECT_EQ(state.presence.status_of(ben.account), expected) << word;
    }
}

TEST_F(IntakePeopleTest, ATypingNoticeEndsWithTheMessage) {
    know(ben, ContactState::Active);
    auto notice = Envelope::make(EnvelopeType::Typing);
    receive(ben, notice, "eph");
    for (const auto& elsewhere : {state.direct_conversation(eve.account), "s:" + std::string(1000, 'x')}) {
        notice.conv = elsewhere;
        receive(ben, notice, "eph");
    }
    notice.conv = chat;
    receive(ben, notice, "eph");
    EXPECT_EQ(ada.expect<events::Typing>().conversation, chat);
    receive(ben, text(chat, "Hello"));
    ada.expect<events::TypingStopped>();
    EXPECT_TRUE(state.typing.typing_in(chat).empty());
}

} // namespace
} // namespace velmo
