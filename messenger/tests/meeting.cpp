/*
 * Runs three messengers against a real server on this machine and follows how people become
 * contacts and stop being so. The relation is looked at from each side: who asks has the other as
 * `Pending`, who is asked sees a `Request`, and both end as `Active`; no entry at all means
 * strangers. An operation takes effect at once on its own side, but reaches the other through the
 * server, so checks there wait with `eventually` or `become`.
 */
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/messages.h"
#include "messenger/own_account.h"
#include "messenger/tests/chat_test.h"

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

/// Three people who don't know each other, all connected.
struct MeetingTest : testing::Test {
    // The order matters when the test ends: the users go first, then the server they are connected
    // to, then the folder with its data.
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    User ada{server->url()}, ben{server->url()}, cleo{server->url()};

    MeetingTest() {
        for (auto* user : {&ada, &ben, &cleo})
            ChatTest::start(*user);
    }

    static std::string link(const User& user) { return views::own_contact_link(user.messenger()).value(); }
    // Returns nothing if the user has no entry for the other person. `become` can therefore also
    // wait for an entry to disappear.
    static std::optional<ContactState> relation(const User& user, const User& other) {
        const auto person = views::person(user.messenger(), other.account());
        return person ? std::optional(person->state) : std::nullopt;
    }
    static bool become(const User& user, const User& other, std::optional<ContactState> state) {
        return eventually([&] { return relation(user, other) == state; });
    }
    static bool meet(const User& user, const User& other) {
        return become(user, other, ContactState::Active) && become(other, user, ContactState::Active);
    }
    /// Whether a text from one reaches the other.
    static bool can_write(const User& user, const User& other) {
        // Opening the chat already fails for somebody who isn't a contact. Otherwise the text
        // counts as received once its ID is found in the other's messenger.
        const auto chat = operations::direct_chat(user, other.account()).wait();
        if (!chat)
            return false;
        const auto message = operations::send_text(user, *chat, {.text = "Hello"}).wait();
        return message && eventually([&] { return views::message(other.messenger(), *message).has_value(); });
    }
};

TEST_F(MeetingTest, ALinkAsksAndAnAnswerMakesContacts) {
    // The spaces are there to be removed: Ben finds "Ada", which arrives along with the request.
    ASSERT_TRUE(operations::set_name(ada, " Ada ").wait());
    const auto added = operations::add_contact(ada, link(ben)).wait();
    EXPECT_EQ(added->state, ContactState::Pending);
    EXPECT_EQ(operations::direct_chat(ada, ben.account()).wait().error(), MessengerError::NotAContact);
    ASSERT_TRUE(become(ben, ada, ContactState::Request));
    EXPECT_EQ(views::person(ben.messenger(), ada.account())->name, "Ada");

    ASSERT_TRUE(operations::accept_request(ben, ada.account()).wait());
    EXPECT_TRUE(meet(ada, ben));
    EXPECT_TRUE(can_write(ada, ben));
    EXPECT_TRUE(can_write(ben, ada));
    // Everybody learns the new name.
    ASSERT_TRUE(operations::set_name(ada, "Ada L.").wait());
    EXPECT_TRUE(eventually([&] { return views::person(ben.messenger(), ada.account())->name == "Ada L."; }));
}

TEST_F(MeetingTest, WhoWasAskedAcceptsWithTheOthersLinkToo) {
    ASSERT_TRUE(operations::add_contact(ada, link(ben)).wait());
    ASSERT_TRUE(become(ben, ada, ContactState::Request));
    // Ben already has Ada's request, so adding her by link is his answer and takes effect
    // immediately, instead of becoming a second request.
    EXPECT_EQ(operations::add_contact(ben, link(ada)).wait()->state, ContactState::Active);
    EXPECT_TRUE(meet(ada, ben));

    // Two people who ask each other at the same time need no answer.
    auto first = operations::add_contact(ada, link(cleo));
    auto second = operations::add_contact(cleo, link(ada));
    ASSERT_TRUE(std::move(first).wait() && std::move(second).wait());
    EXPECT_TRUE(meet(ada, cleo));
}

TEST_F(MeetingTest, TheKeyInALinkReplacesThatOfARequest) {
    // A request in Ben's name with a key that isn't his. Unlike a real request, it must not turn
    // into a contact when his link is added: the state becomes `Pending`, and the key from the
    // link takes the place of this one. Writing to him at the end would fail with the wrong key.
    const ContactRow forged{
        .account = ben.account(), .ik = Bytes(32, 1), .name = "Ben", .state = ContactState::Request};
    ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) { return forged.insert(db); }));
    EXPECT_EQ(operations::add_contact(ada, link(ben)).wait()->state, ContactState::Pending);
    ASSERT_TRUE(become(ben, ada, ContactState::Request));
    ASSERT_TRUE(operations::accept_request(ben, ada.account()).wait());
    EXPECT_TRUE(meet(ada, ben));
    EXPECT_TRUE(can_write(ada, ben));
}

TEST_F(MeetingTest, AOneTimeLinkAdmitsOnePerson) {
    const auto pass = operations::new_one_time_link(ada).wait().value();
    EXPECT_EQ(views::one_time_link(ada.messenger(), pass), OneTimeLink::Open);
    ASSERT_TRUE(operations::add_contact(ben, pass).wait());
    // Nobody calls `accept_request` here: the link itself is Ada's consent.
    EXPECT_TRUE(meet(ada, ben));
    EXPECT_EQ(ada.expect<events::PassRedeemed>().account, ben.account());
    EXPECT_EQ(views::one_time_link(ada.messenger(), pass), OneTimeLink::Used);
    // A used link still reaches Ada, but works like an ordinary one, so Cleo has to wait for an
    // answer.
    ASSERT_TRUE(operations::add_contact(cleo, pass).wait());
    EXPECT_TRUE(become(ada, cleo, ContactState::Request));
}

TEST_F(MeetingTest, ANewLinkEndsTheOldOnes) {
    const auto old = link(ada);
    const auto pass = operations::new_one_time_link(ada).wait().value();
    ASSERT_TRUE(operations::new_contact_link(ada).wait());
    EXPECT_NE(link(ada), old);
    ASSERT_TRUE(operations::add_contact(ben, old).wait());
    ASSERT_TRUE(operations::add_contact(cleo, pass).wait());
    // Requests with the new link are accepted, unlike the previous two.
    ASSERT_TRUE(
        eventually([&] { return ChatTest::waiting_of(ben).empty() && ChatTest::waiting_of(cleo).empty(); }));
    ASSERT_TRUE(operations::add_contact(ben, link(ada)).wait());
    EXPECT_TRUE(become(ada, ben, ContactState::Request));
    // That something doesn't arrive can only be checked once something later has. Cleo's request
    // was sent before Ben's last one, which is there by now.
    EXPECT_EQ(relation(ada, cleo), std::nullopt);
}

TEST_F(MeetingTest, RefusesInvalidOwnAndBlockedLinks) {
    EXPECT_EQ(operations::add_contact(ada, "https://example.org").wait().error(), MessengerError::BadLink);
    EXPECT_EQ(operations::add_contact(ada, link(ada)).wait().error(), MessengerError::OwnLink);
    ASSERT_TRUE(operations::block(ada, ben.account()).wait());
    EXPECT_EQ(operations::add_contact(ada, link(ben)).wait().error(), MessengerError::Blocked);
    // None of the refused attempts may leave a request in the queue.
    EXPECT_THAT(ChatTest::waiting_of(ada), IsEmpty());
}

TEST_F(MeetingTest, RequestsCanBeDeclinedAndWithdrawn) {
    ASSERT_TRUE(operations::add_contact(ada, link(ben)).wait());
    ASSERT_TRUE(become(ben, ada, ContactState::Request));
    ASSERT_TRUE(operations::decline_request(ben, ada.account()).wait());
    EXPECT_EQ(relation(ben, ada), std::nullopt);
    // Ada isn't told that she was declined. Her side stays `Pending` until she withdraws the
    // request herself.
    EXPECT_EQ(relation(ada, ben), ContactState::Pending);
    ASSERT_TRUE(operations::cancel_request(ada, ben.account()).wait());
    EXPECT_EQ(relation(ada, ben), std::nullopt);

    // A request that hasn't been sent yet never will be.
    ada->stop();
    ASSERT_TRUE(operations::add_contact(ada, link(cleo)).wait());
    EXPECT_THAT(ChatTest::waiting_of(ada), ElementsAre("contact-request"));
    ASSERT_TRUE(operations::cancel_request(ada, cleo.account()).wait());
    EXPECT_THAT(ChatTest::waiting_of(ada), IsEmpty());
}

TEST_F(MeetingTest, SomebodyWhoIsBlockedIsNotHeard) {
    introduce(ada, ben);
    // Makes Ben appear online first; otherwise the check after blocking would pass without
    // blocking having done anything.
    ada->state().presence.watch({ben.account()});
    ada->state().presence.come(ben.account());
    ASSERT_TRUE(operations::block(ada, ben.account()).wait());
    EXPECT_FALSE(views::person(ada.messenger(), ben.account())->online);
    const auto chat = ada->state().direct_conversation(ben.account());
    const auto unheard = operations::send_text(ben, chat, {.text = "Hello?"}).wait().value();
    // Ben's message gets no further than "sent", so nothing tells him that it was discarded.
    EXPECT_TRUE(eventually([&] { return ChatTest::status_of(ben, unheard) == "sent"; }));
    // The server must have handed the message over while Ben was still blocked. If it were still
    // stored there, Ada would receive it after unblocking him and the last check would fail.
    ASSERT_TRUE(eventually([&] { return server->hooks().stored().empty(); }));
    ASSERT_TRUE(operations::unblock(ada, ben.account()).wait());
    EXPECT_TRUE(can_write(ben, ada));
    // Checked after a later message has arrived, so the earlier one isn't merely late.
    EXPECT_FALSE(views::message(ada.messenger(), unheard));

    // Nothing is kept about strangers afterwards.
    ASSERT_TRUE(operations::block(ada, cleo.account()).wait());
    EXPECT_EQ(relation(ada, cleo), ContactState::Blocked);
    ASSERT_TRUE(operations::unblock(ada, cleo.account()).wait());
    EXPECT_EQ(relation(ada, cleo), std::nullopt);
    // Blocking oneself is accepted but has no effect.
    ASSERT_TRUE(operations::block(ada, ada.account()).wait());
    EXPECT_EQ(relation(ada, ada), std::nullopt);
}

TEST_F(MeetingTest, DeletingAContactDeletesTheirChat) {
    introduce(ada, ben);
    ASSERT_TRUE(can_write(ben, ada));
    ASSERT_TRUE(operations::delete_contact(ada, ben.account()).wait());
    EXPECT_EQ(ada.expect<events::ConversationRemoved>().conversation,
              ada->state().direct_conversation(ben.account()));
    EXPECT_EQ(relation(ada, ben), std::nullopt);
    EXPECT_THAT(ada.find<std::string>("SELECT id FROM message"), IsEmpty());
    EXPECT_THAT(ada.find<std::string>("SELECT id FROM conversation"), IsEmpty());
    // Deletion concerns Ada's side alone; Ben keeps the message he wrote.
    EXPECT_THAT(ben.find<std::string>("SELECT id FROM message"), SizeIs(1));
}

TEST_F(MeetingTest, AContactCanHaveANameOfTheUsers) {
    introduce(ada, ben);
    // An alias is trimmed and cut to 64 characters, and a blank one counts as none. The order is
    // deliberate in effect: the blank alias follows a real one, which it has to clear.
    for (const auto& [alias, shown] : std::vector<std::pair<std::optional<std::string>, std::string>>{
             {" Benny ", "Benny"},
             {std::string(80, 'b'), std::string(64, 'b')},
             {"  ", ""},
             {std::nullopt, ""}}) {
        ASSERT_TRUE(operations::set_alias(ada, ben.account(), alias).wait());
        EXPECT_EQ(views::person(ada.messenger(), ben.account())->display_name, shown);
    }
}

TEST_F(MeetingTest, AnAccountIsGoneOnlyWhenTheServerSaysSo) {
    // The server turns down the first attempt, after which Ada must still be connected with her
    // account intact. The second succeeds and ends the connection, so a third fails with `Offline`
    // before it can reach the server.
    server->hooks().refuse("delete", 1, "rate");
    const auto refused = operations::delete_account(ada).wait();
    EXPECT_EQ(refused.error(), MessengerError(MessengerError::Server, "rate"));
    EXPECT_EQ(ada->link_state(), LinkState::Online);
    EXPECT_TRUE(operations::delete_account(ada).wait());
    EXPECT_EQ(ada->link_state(), LinkState::Offline);
    EXPECT_EQ(operations::delete_account(ada).wait().error(), MessengerError::Offline);
}

} // namespace
} // namespace velmo
