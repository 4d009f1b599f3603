#include "core/ids.h"
#include "messenger/chats.h"
#include "messenger/engine/departures.h"
#include "messenger/messages.h"
#include "messenger/operations/split_text.h"
#include "messenger/own_account.h"
#include "messenger/search.h"
#include "messenger/tests/chat_test.h"

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

/// Both are connected and know about each other, and nothing is on its way.
struct WritingTest : ChatTest {
    WritingTest() {
        start(ada);
        start(ben);
        ada.expect<events::ContactStatus>();
        ben.expect<events::ContactStatus>();
    }

    std::optional<MessageEntry> seen_by(const User& user, const std::string& message) const {
        return views::message(user.messenger(), message);
    }
};

TEST_F(WritingTest, AMessageArrivesAndItsAuthorLearnsOfIt) {
    const auto question = deliver(ada, "  How are you? ");
    EXPECT_EQ(seen_by(ben, question)->text, "  How are you? ");
    EXPECT_EQ(views::chat_entry(ben.messenger(), chat)->unread, 1);
    EXPECT_TRUE(eventually([&] { return status_of(ada, question) == "delivered"; }));
    ASSERT_TRUE(operations::mark_read(ben, chat).wait());
    EXPECT_TRUE(eventually([&] { return status_of(ada, question) == "read"; }));
    EXPECT_EQ(views::chat_entry(ben.messenger(), chat)->unread, 0);

    const auto answer = operations::send_text(ben, chat, {.text = "Fine", .reply = question}).wait().value();
    EXPECT_TRUE(eventually([&] { return seen_by(ada, answer).has_value(); }));
    EXPECT_EQ(seen_by(ada, answer)->reply->id, question);
    EXPECT_EQ(views::chat_entry(ada.messenger(), chat)->preview, "Fine");

    EXPECT_EQ(operations::send_text(ada, chat, {.text = " \n "}).wait().error(), MessengerError::Empty);
    EXPECT_EQ(operations::send_text(ada, "d:nobody", {.text = "hi"}).wait().error(),
              MessengerError::UnknownConversation);
}

TEST_F(WritingTest, ALongTextBecomesSeveralMessages) {
    const auto question = deliver(ben, "What happened?");
    const std::string first(3000, 'a');
    const std::string second(3000, 'b');
    const auto message =
        operations::send_text(ada, chat, {.text = first + "\n" + second, .reply = question}).wait().value();
    EXPECT_TRUE(eventually([&] { return texts_of(ben).size() == 3; }));
    EXPECT_THAT(texts_of(ben), ElementsAre("What happened?", first, second));
    EXPECT_THAT(ben.find<std::string>("SELECT id FROM message WHERE replyTo = ?", question),
                ElementsAre(message));
}

TEST(SplitText, BreaksWhereAReaderWould) {
    struct Case {
        std::string_view text;
        std::vector<std::string_view> parts;
    };
    const std::vector<Case> cases = {
        {" a b ", {" a b "}},
        {"one two\n  three four", {"one two", "  three", "four"}},
        {"one two three four", {"one two", "three four"}},
        {"abcdefghijklm", {"abcdefghij", "klm"}},
        {"a b cdefghijklm", {"a b cdefgh", "ijklm"}},      // doesn't split after a word that is too short
        {"one                    two", {"one", "   two"}}, // parts that are blank are left out
        {"abcdefghi\u0301jk", {"abcdefgh", "i\u0301jk"}},  // doesn't split inside a character
        {"a\u0301\u0301\u0301\u0301\u0301b",
         {"a\u0301\u0301\u0301\u0301", "\u0301b"}}, // unless the character is endless
    };
    for (const auto& [text, parts] : cases)
        EXPECT_EQ(split_text(text, 10), parts) << text;
    EXPECT_EQ(split_text("one \"\"\"\"\"", 10, 10), (std::vector<std::string_view>{"one", "\"\"\"\"\""}));
}

TEST_F(WritingTest, EditsReachTheOtherSide) {
    const auto message = deliver(ada, "Helo");
    ASSERT_TRUE(operations::edit_message(ada, message, {.text = " Hello "}).wait());
    EXPECT_TRUE(eventually([&] { return seen_by(ben, message)->text == "Hello"; }));
    EXPECT_EQ(seen_by(ada, message)->text, "Hello");
    EXPECT_EQ(seen_by(ada, message)->edited_at, seen_by(ben, message)->edited_at);

    const auto theirs = deliver(ben, "Hi");
    for (const auto& [id, text] :
         {std::pair<std::string, std::string>{message, " "}, {theirs, "x"}, {"unknown", "x"}})
        EXPECT_EQ(operations::edit_message(ada, id, {.text = text}).wait().error(),
                  MessengerError::NotEditable);
}

TEST_F(WritingTest, AnEditOfAFailedMessageGoesWithIt) {
    server->hooks().refuse("send", 1, "limit");
    const auto message = send(ada, "Helo");
    ada.expect<events::Dropped>();
    ASSERT_TRUE(operations::react(ada, message, "🙈", true).wait());
    ASSERT_TRUE(operations::edit_message(ada, message, {.text = "Hello"}).wait());
    EXPECT_TRUE(eventually([&] { return waiting_of(ada) == std::vector<std::string>{"text"}; }));
    ASSERT_TRUE(operations::retry_message(ada, message).wait());
    EXPECT_TRUE(eventually([&] { return seen_by(ben, message) && seen_by(ben, message)->edited_at; }));
    EXPECT_EQ(seen_by(ben, message)->edited_at, seen_by(ada, message)->edited_at);
    EXPECT_EQ(seen_by(ben, message)->text, "Hello");
    EXPECT_FALSE(seen_by(ben, message)->reactions.empty());
}

TEST_F(WritingTest, AnEditCountsAlsoAfterTheClockWasSetBack) {
    const auto message = deliver(ada, "one");
    ada->state().timestamp(now_ms() + 60'000);
    ASSERT_TRUE(operations::edit_message(ada, message, {.text = "two"}).wait());
    ada.open();
    start(ada);
    ASSERT_TRUE(operations::edit_message(ada, message, {.text = "three"}).wait());
    EXPECT_TRUE(eventually([&] { return seen_by(ben, message)->text == "three"; }));
}

TEST_F(WritingTest, ReactionsComeAndGo) {
    const auto message = deliver(ada, "Done!");
    auto emojis = [&](const User& user) {
        return user.find<std::string>("SELECT emoji FROM reaction WHERE msg = ? ORDER BY emoji", message);
    };
    ASSERT_TRUE(operations::react(ben, message, "👍", true).wait());
    ASSERT_TRUE(operations::react(ben, message, "🎉", true).wait());
    ASSERT_TRUE(operations::react(ben, message, "👍", false).wait());
    EXPECT_THAT(emojis(ben), ElementsAre("🎉"));
    EXPECT_TRUE(eventually([&] { return emojis(ada) == std::vector<std::string>{"🎉"}; }));

    EXPECT_EQ(operations::react(ben, message, "", true).wait().error(), MessengerError::Empty);
    EXPECT_EQ(operations::react(ben, message, "123456789", true).wait().error(), MessengerError::Empty);
    EXPECT_EQ(operations::react(ben, "unknown", "👍", true).wait().error(), MessengerError::UnknownMessage);
}

TEST_F(WritingTest, DeletedForEveryoneIsDeletedOnBothSides) {
    deliver(ada, "one");
    const auto second = deliver(ada, "two");
    const auto theirs = deliver(ben, "three");
    ASSERT_TRUE(operations::delete_for_everyone(ada, {second, theirs, "unknown", second}).wait());
    EXPECT_TRUE(eventually([&] { return texts_of(ben).size() == 2; }));
    EXPECT_THAT(texts_of(ben), ElementsAre("one", "three"));
    EXPECT_THAT(texts_of(ada), ElementsAre("one", "three"));
    EXPECT_EQ(views::chat_entry(ada.messenger(), chat)->preview, "three");
}

TEST_F(WritingTest, WhatIsDeletedForEveryoneBeforeItIsSentNeverGoes) {
    ada->stop();
    const auto message = send(ada, "one");
    ASSERT_TRUE(operations::react(ada, message, "🙈", true).wait());
    ASSERT_TRUE(operations::delete_for_everyone(ada, {message}).wait());
    EXPECT_THAT(waiting_of(ada), IsEmpty());
    // A message that is only deleted here is still sent to the others.
    ASSERT_TRUE(operations::delete_message(ada, send(ada, "two")).wait());
    EXPECT_THAT(waiting_of(ada), ElementsAre("text"));
}

TEST_F(WritingTest, ADeletionIsAlsoSentForAMessageWithoutAnswerYet) {
    server->hooks().freeze();
    const auto message = send(ada, "one");
    ASSERT_TRUE(eventually([&] {
        const auto choosing = ada->state().departures.hold();
        return ada->state().departures.may_have_left(message, 1'000'000);
    }));
    ASSERT_TRUE(operations::delete_for_everyone(ada, {message}).wait());
    EXPECT_THAT(waiting_of(ada), ElementsAre("delete"));
    server->hooks().thaw();
    EXPECT_TRUE(eventually([&] { return waiting_of(ada).empty(); }));
    deliver(ada, "two");
    EXPECT_THAT(texts_of(ben), ElementsAre("two"));

    // Nobody knows how far an earlier run got.
    ASSERT_TRUE(eventually([&] { return waiting_of(ada).empty(); }));
    ada->stop();
    const auto other = send(ada, "three");
    ada.open();
    ASSERT_TRUE(operations::delete_for_everyone(ada, {other}).wait());
    EXPECT_THAT(waiting_of(ada), ElementsAre("delete"));
}

TEST_F(WritingTest, WhatIsDeletedHereStaysDeletedWhenItComesAgain) {
    server->hooks().ignore_acks(true);
    const auto message = deliver(ada, "one");
    ASSERT_TRUE(operations::delete_message(ben, message).wait());
    EXPECT_THAT(texts_of(ben), IsEmpty());
    ASSERT_TRUE(server->hooks().deliver_again(ben.account()));
    deliver(ada, "two");
    EXPECT_THAT(texts_of(ben), ElementsAre("two"));
    EXPECT_THAT(texts_of(ada), ElementsAre("one", "two"));
    EXPECT_TRUE(operations::delete_message(ben, "unknown").wait());

    ASSERT_TRUE(operations::delete_chat(ben, chat).wait());
    ASSERT_TRUE(server->hooks().deliver_again(ben.account()));
    deliver(ada, "three");
    EXPECT_THAT(texts_of(ben), ElementsAre("three"));
}

TEST_F(WritingTest, EveryMessageOfALongAbsenceCountsAsRead) {
    ben->stop();
    server->hooks().set_limit("offline_per_day", 1000);
    ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        for (int i = 0; i < 600; ++i)
            TRY((MessageRow{.id = "m" + std::to_string(i),
                            .conv = chat,
                            .author = {},
                            .type = MessageKind::Text,
                            .status = MessageStatus::Sent}
                     .insert(db)));
        return {};
    }));
    ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        for (int i = 0; i < 600; ++i)
            TRY((MessageRow{.id = "m" + std::to_string(i),
                            .conv = chat,
                            .author = ada.account(),
                            .type = MessageKind::Text,
                            .status = MessageStatus::Received}
                     .insert(db)));
        return {};
    }));
    start(ben);
    ASSERT_TRUE(operations::mark_read(ben, chat).wait());
    EXPECT_TRUE(eventually([&] {
        return ada.find<int>("SELECT count(*) FROM message WHERE status = 'read'") == std::vector{600};
    }));
}

TEST_F(WritingTest, TypingIsToldUnlessTheUserIsInvisible) {
    ASSERT_TRUE(operations::send_typing(ben, chat).wait());
    EXPECT_EQ(ada.expect<events::Typing>().account, ben.account());
    EXPECT_THAT(views::typing_in(ada, chat), ElementsAre(ben.account()));
    send(ben, "hi");
    EXPECT_EQ(ada.expect<events::TypingStopped>().account, ben.account());

    MyStatus invisible;
    invisible.state = StatusState::Invisible;
    ASSERT_TRUE(operations::set_status(ben, invisible).wait());
    ada.expect<events::Presence>([](auto& event) { return !event.online; });
    ASSERT_TRUE(operations::send_typing(ben, chat).wait());
    deliver(ben, "hello");
    EXPECT_THAT(views::typing_in(ada, chat), IsEmpty());
    EXPECT_TRUE(operations::send_typing(ben, "d:unknown").wait());
}

TEST_F(WritingTest, DeletingAChatDeletesItHereOnly) {
    deliver(ada, "one");
    ASSERT_TRUE(operations::set_muted(ben, chat, true).wait());
    EXPECT_TRUE(views::chat_entry(ben.messenger(), chat)->muted);
    ASSERT_TRUE(operations::delete_chat(ben, chat).wait());
    EXPECT_EQ(ben.expect<events::ConversationRemoved>().conversation, chat);
    EXPECT_THAT(texts_of(ben), IsEmpty());
    EXPECT_FALSE(views::chat_entry(ben.messenger(), chat));
    EXPECT_EQ(operations::set_muted(ben, chat, true).wait().error(), MessengerError::UnknownConversation);
    EXPECT_THAT(texts_of(ada), SizeIs(1));
    // The next message makes the indicator start over.
    deliver(ada, "two");
    EXPECT_THAT(texts_of(ben), ElementsAre("two"));
}

TEST_F(WritingTest, ALongChatDisappearsAtOnceWhenItIsDeleted) {
    ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        for (int i = 0; i < 3000; ++i)
            TRY((MessageRow{.id = "m" + std::to_string(i),
                            .conv = chat,
                            .author = ada.account(),
                            .type = MessageKind::Text,
                            .text = "old",
                            .status = MessageStatus::Seen}
                     .insert(db)));
        return {};
    }));
    const auto stored = [&] { return ben.find<int>("SELECT count(*) FROM message").front(); };
    ASSERT_TRUE(operations::delete_chat(ben, chat).wait());
    ben.open();
    EXPECT_GT(stored(), 1000);
    EXPECT_THAT(views::search(ben.messenger(), "old", {}, 10).wait().value(), IsEmpty());
    start(ben);
    deliver(ada, "new");
    EXPECT_THAT(texts_of(ben), ElementsAre("new"));
    EXPECT_TRUE(eventually([&] { return stored() == 1; }));
    EXPECT_THAT(texts_of(ben), ElementsAre("new"));
}

} // namespace
} // namespace velmo
