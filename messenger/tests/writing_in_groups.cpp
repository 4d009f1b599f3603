#include "core/group_record.h"
#include "messenger/chats.h"
#include "messenger/contacts.h"
#include "messenger/messages.h"
#include "messenger/own_account.h"
#include "messenger/tests/chat_test.h"

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAreArray;

/// Ada, Ben and Cleo are in a group. All are connected, and nothing is on its way.
struct GroupWritingTest : ChatTest {
    User cleo{server->url()};
    const std::string group = "g:club";

    GroupWritingTest() {
        for (auto* user : {&ada, &ben, &cleo})
            join(*user);
        start(ada);
        start(ben);
        ada.expect<events::ContactStatus>();
        ben.expect<events::ContactStatus>();
        for (auto* user : {&ada, &ben})
            user->expect<events::SyncProgressChanged>(
                [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; });
    }

    void join(User& user) {
        ASSERT_TRUE(user->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(ConversationRow::make(group, ChatKind::Group, std::nullopt, 1).insert(db));
            for (const auto* member : {&ada, &ben, &cleo}) {
                const auto& key = (*member)->state().identity.x25519_public();
                if (member != &user)
                    TRY((
                        MemberRow{.conv = group, .account = member->account(), .ik = {key.begin(), key.end()}}
                            .insert(db)));
            }
            return {};
        }));
    }
    std::string write(User& user, Draft draft) const {
        return operations::send_text(user, group, std::move(draft)).wait().value();
    }
    static std::optional<MessageRow> row(const User& user, const std::string& id) {
        return user->state()
            .store->read([&](sqlite::Connection& db) { return MessageRow::get(db, id); })
            .value();
    }
    static std::optional<GroupRecord> record_in(const auto& row) {
        return GroupRecord::verify(row.rec.value(), row.sig.value(), row.spk.value());
    }
};

TEST_F(GroupWritingTest, MessagesAreSigned) {
    ASSERT_TRUE(operations::set_name(ada, "Ada").wait());
    const auto message = write(ada, {.text = "Hello"});
    ASSERT_TRUE(eventually([&] { return row(ben, message).has_value(); }));
    for (const auto* user : {&ada, &ben}) {
        const auto record = record_in(*row(*user, message));
        ASSERT_TRUE(record);
        EXPECT_EQ(record->author, ada.account());
        EXPECT_EQ(record->name, "Ada");
        EXPECT_EQ(record->text, "Hello");
    }
}

TEST_F(GroupWritingTest, MentionsNameThoseWhomAMessageConcerns) {
    const auto question = write(ben, {.text = "Who comes?"});
    ASSERT_TRUE(eventually([&] { return row(ada, question).has_value(); }));
    const auto own = write(ada, {.text = "Wait"});
    struct Case {
        Draft draft;
        std::vector<AccountId> mentions;
    };
    const std::vector<Case> cases = {
        {{.text = "x"}, {}},
        {{.text = "x", .mentions = {cleo.account(), "", cleo.account()}}, {cleo.account()}},
        {{.text = "x", .reply = question, .mentions = {cleo.account()}}, {cleo.account(), ben.account()}},
        {{.text = "x", .reply = own}, {}},
        {{.text = "x", .mentions = {"somebody"}, .everyone = true}, {ben.account(), cleo.account()}},
    };
    for (const auto& [draft, mentions] : cases) {
        const auto message = row(ada, write(ada, draft));
        const auto record = record_in(*message);
        EXPECT_THAT(record->mentions.value_or(std::vector<AccountId>()), UnorderedElementsAreArray(mentions));
        EXPECT_EQ(message->everyone, draft.everyone);
    }
    // In a chat between two people, nobody is mentioned.
    const auto direct =
        operations::send_text(ada, chat, {.text = "x", .mentions = {ben.account()}, .everyone = true}).wait();
    EXPECT_EQ(row(ada, *direct)->mentions, std::nullopt);
    EXPECT_EQ(row(ada, *direct)->rec, std::nullopt);
}

TEST_F(GroupWritingTest, ADeletionIsRememberedByAll) {
    const auto message = write(ada, {.text = "Oops"});
    ASSERT_TRUE(eventually([&] { return row(ben, message).has_value(); }));
    ASSERT_TRUE(operations::delete_for_everyone(ada, {message}).wait());
    ASSERT_TRUE(eventually([&] { return !row(ben, message); }));
    for (const auto* user : {&ada, &ben}) {
        const auto tombstone = (*user)->state().store->read(
            [&](sqlite::Connection& db) { return TombstoneRow::get(db, message); });
        ASSERT_TRUE(tombstone && *tombstone);
        EXPECT_EQ((*tombstone)->author, ada.account());
        EXPECT_THAT(record_in(**tombstone)->ids, testing::Optional(ElementsAre(message)));
    }
}

TEST_F(GroupWritingTest, AnEditWaitsForItsMessage) {
    ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) {
        return db.run("DELETE FROM member WHERE account = ?", cleo.account());
    }));
    server->hooks().refuse("send", 1, "limit");
    const auto message = write(ada, {.text = "Helo"});
    ada.expect<events::Dropped>();
    ASSERT_TRUE(operations::edit_message(ada, message, {.text = "Hello"}).wait());
    ASSERT_TRUE(eventually([&] { return waiting_of(ada) == std::vector<std::string>{"text"}; }));
    ASSERT_TRUE(operations::retry_message(ada, message).wait());
    ASSERT_TRUE(eventually([&] { return row(ben, message).has_value(); }));
    EXPECT_EQ(row(ben, message)->text, "Hello");
    EXPECT_EQ(record_in(*row(ben, message))->text, "Helo");
}

TEST_F(GroupWritingTest, WhoIsBlockedDoesntHearThatTheUserTypes) {
    start(cleo);
    ASSERT_TRUE(operations::block(ada, ben.account()).wait());
    ASSERT_TRUE(operations::send_typing(ada, group).wait());
    EXPECT_EQ(cleo.expect<events::Typing>().account, ada.account());
    const auto later = write(cleo, {.text = "What is it?"});
    ASSERT_TRUE(eventually([&] { return row(ben, later).has_value(); }));
    EXPECT_THAT(views::typing_in(ben, group), testing::IsEmpty());
}

TEST_F(GroupWritingTest, WhoHasLeftCantWriteAnyMore) {
    const auto message = write(ada, {.text = "Bye"});
    ASSERT_TRUE(eventually([&] { return status_of(ada, message) != "queued"; }));
    ASSERT_TRUE(ada->state().store->write(
        [&](sqlite::Connection& db) { return db.run("UPDATE conversation SET \"left\" = 1"); }));
    EXPECT_EQ(operations::send_text(ada, group, {.text = "?"}).wait().error(), MessengerError::NotAMember);
    EXPECT_EQ(operations::edit_message(ada, message, {.text = "?"}).wait().error(),
              MessengerError::NotAMember);
    EXPECT_TRUE(operations::react(ada, message, "👋", true).wait());
    EXPECT_TRUE(operations::send_typing(ada, group).wait());
    EXPECT_THAT(ada.find<std::string>("SELECT text FROM message WHERE conv = ?", group), ElementsAre("Bye"));
}

} // namespace
} // namespace velmo
