#include "messenger/engine/state.h"
#include "messenger/messages.h"
#include "messenger/tests/user.h"
#include "server/server.h"

#include <gmock/gmock.h>

/// Two people who find each other and talk, on a real server.
namespace velmo {
namespace {

using testing::ElementsAre;

struct TalkTest : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    User ada{server->url()};
    User ben{server->url()};
    const std::string chat = ada->state().direct_conversation(ben.account());

    static void start(User& user) {
        user->start();
        user.expect<events::LinkState>([](auto& event) { return event.state == LinkState::Online; });
    }
    static std::optional<ContactState> relation(const User& user, const User& other) {
        const auto person = views::person(user.messenger(), other.account());
        return person ? std::optional(person->state) : std::nullopt;
    }
    static std::optional<MessageEntry> message(const User& user, const std::string& id) {
        return views::message(user.messenger(), id);
    }
    bool arrives(const User& user, const std::string& id) {
        return eventually([&] { return message(user, id).has_value(); });
    }
    bool becomes(const std::string& own, MessageStatus status) {
        return eventually([&] { return message(ada, own)->status == status; });
    }
    std::string write(User& user, std::string text) {
        return user->send_text(chat, {.text = std::move(text)}).wait().value();
    }
};

TEST_F(TalkTest, BecomingContacts) {
    start(ada);
    start(ben);
    ASSERT_TRUE(ben->add_contact(views::own_contact_link(ada.messenger()).value()).wait());
    EXPECT_EQ(ada.expect<events::MessageArrived>().body, "Wants to add you as a contact");
    EXPECT_EQ(relation(ada, ben), ContactState::Request);
    EXPECT_EQ(relation(ben, ada), ContactState::Pending);

    ASSERT_TRUE(ada->accept_request(ben.account()).wait());
    EXPECT_EQ(ben.expect<events::MessageArrived>().body, "Accepted your contact request");
    EXPECT_EQ(relation(ben, ada), ContactState::Active);
    EXPECT_TRUE(eventually([&] { return ada->is_online(ben.account()) && ben->is_online(ada.account()); }));
    EXPECT_TRUE(arrives(ada, write(ben, "Hello")));
}

TEST_F(TalkTest, AOneTimeLinkAdmitsOnePerson) {
    start(ada);
    start(ben);
    const auto link = ada->new_one_time_link().wait().value();
    ASSERT_TRUE(ben->add_contact(link).wait());
    EXPECT_EQ(ada.expect<events::PassRedeemed>().account, ben.account());
    EXPECT_TRUE(eventually([&] { return relation(ben, ada) == ContactState::Active; }));
    EXPECT_EQ(relation(ada, ben), ContactState::Active);

    User eve(server->url());
    start(eve);
    ASSERT_TRUE(eve->add_contact(link).wait());
    EXPECT_TRUE(eventually([&] { return relation(ada, eve) == ContactState::Request; }));
}

TEST_F(TalkTest, ATextFromWritingToReading) {
    introduce(ada, ben);
    start(ada);
    const auto text = write(ada, "Hello");
    EXPECT_TRUE(becomes(text, MessageStatus::Sent));
    start(ben);
    EXPECT_TRUE(becomes(text, MessageStatus::Delivered));
    ASSERT_TRUE(ben->mark_read(chat).wait());
    EXPECT_TRUE(becomes(text, MessageStatus::Read));
}

TEST_F(TalkTest, AnInvisiblePersonDoesntSayWhatArrives) {
    introduce(ada, ben);
    MyStatus invisible;
    invisible.state = StatusState::Invisible;
    ASSERT_TRUE(ben->set_status(invisible).wait());
    start(ada);
    start(ben);
    const auto text = write(ada, "Are you there?");
    ASSERT_TRUE(arrives(ben, text));
    const auto answer = write(ben, "No");
    ASSERT_TRUE(arrives(ada, answer));
    ASSERT_TRUE(ben->mark_read(chat).wait());
    EXPECT_TRUE(becomes(text, MessageStatus::Read));
    const auto receipts = ada.find<std::string>("SELECT state FROM receipt");
    EXPECT_THAT(receipts, ElementsAre("read"));
}

TEST_F(TalkTest, ChangingWhatWasSaid) {
    introduce(ada, ben);
    start(ada);
    start(ben);
    const auto text = write(ada, "Helo");
    ASSERT_TRUE(arrives(ben, text));
    ASSERT_TRUE(ada->edit_message(text, {.text = "Hello"}).wait());
    EXPECT_TRUE(eventually([&] { return message(ben, text)->text == "Hello"; }));

    ASSERT_TRUE(ben->react(text, "👋", true).wait());
    EXPECT_TRUE(eventually([&] { return message(ada, text)->reactions.size() == 1; }));
    ASSERT_TRUE(ben->react(text, "👋", false).wait());
    EXPECT_TRUE(eventually([&] { return message(ada, text)->reactions.empty(); }));

    ASSERT_TRUE(ada->delete_for_everyone({text}).wait());
    EXPECT_TRUE(eventually([&] { return !message(ben, text); }));

    ASSERT_TRUE(ben->send_typing(chat).wait());
    EXPECT_EQ(ada.expect<events::Typing>().account, ben.account());
}

TEST_F(TalkTest, NothingComesTwiceFromAServerThatForgets) {
    introduce(ada, ben);
    start(ada);
    start(ben);
    server->hooks().ignore_acks(true);
    const auto kept = write(ada, "kept");
    const auto deleted = write(ada, "deleted");
    ASSERT_TRUE(ada->react(kept, "👍", true).wait());
    ASSERT_TRUE(arrives(ben, deleted));
    ASSERT_TRUE(ada->react(kept, "👍", false).wait());
    ASSERT_TRUE(ada->delete_for_everyone({deleted}).wait());
    ASSERT_TRUE(eventually([&] { return server->hooks().stored().size() == 5 && !message(ben, deleted); }));

    server->hooks().ignore_acks(false);
    ASSERT_TRUE(server->hooks().deliver_again(ben.account()));
    ASSERT_TRUE(eventually([&] { return server->hooks().stored().empty(); }));
    EXPECT_THAT(ben.find<std::string>("SELECT text FROM message"), ElementsAre("kept"));
    EXPECT_TRUE(message(ben, kept)->reactions.empty());
    EXPECT_THAT(ben.find<int>("SELECT unread FROM conversation"), ElementsAre(2));
}

} // namespace
} // namespace velmo
