#include "messenger/own_account.h"
#include "messenger/tests/files_test.h"

namespace velmo {
namespace {

using operations::Forwarded;
using testing::ElementsAre;

struct ForwardingTest : FilesTest {
    User cleo{server->url()};
    std::string cleos_chat;

    ForwardingTest() {
        introduce(ben, cleo);
        save_beside_data(cleo);
        cleos_chat = ben->state().direct_conversation(cleo.account());
        EXPECT_TRUE(operations::set_name(ben, "Ben").wait());
        EXPECT_TRUE(ben->state().store->write([&](sqlite::Connection& db) {
            return db.run("UPDATE contact SET name = 'Ada' WHERE account = ?", ada.account());
        }));
        // Others must not learn about this name.
        EXPECT_TRUE(operations::set_alias(ben, ada.account(), "My boss").wait());
    }

    Forwarded forward(std::vector<std::string> messages, std::string comment = {}) {
        return operations::forward(ben, std::move(messages), {cleos_chat}, std::move(comment)).wait().value();
    }
    /// The texts in Ben's chat with Cleo, with their original authors.
    std::vector<std::string> forwarded() const {
        return ben.find<std::string>("SELECT coalesce(text, type) || ' / ' || coalesce(fwd, '') FROM message "
                                     "WHERE conv = ? ORDER BY ts, id",
                                     cleos_chat);
    }
};

TEST_F(ForwardingTest, MessagesKeepTheirOrderAndTheirAuthor) {
    start_both();
    const auto first = deliver(ada, "one");
    const auto second = deliver(ben, "two");
    EXPECT_EQ(forward({second, first, "unknown"}, "  Look  ").sent, 3);
    EXPECT_THAT(forwarded(), ElementsAre("Look / ", "one / Ada", "two / Ben"));

    const auto again = ben.find<std::string>("SELECT id FROM message WHERE fwd = 'Ada'");
    EXPECT_EQ(operations::forward(ben, again, {chat}).wait().value().sent, 1);
    EXPECT_EQ(
        ben.find<std::string>("SELECT fwd FROM message WHERE conv = ? AND fwd IS NOT NULL", chat).front(),
        "Ada");
}

TEST_F(ForwardingTest, SurvivesClosingTheAccountAtOnce) {
    constexpr int count = 200;
    std::vector<std::string> messages;
    messages.reserve(count);
    for (int number = 0; number < count; ++number)
        messages.push_back(send(ben, std::to_string(number)));
    std::ignore = operations::forward(ben, messages, {cleos_chat}, {});
    ben.open();
    EXPECT_EQ(forwarded().size(), count);
}

TEST_F(ForwardingTest, FilesAreForwardedWithoutASecondCopy) {
    start_both();
    start(cleo);
    const auto content = content_of(300'000);
    const auto message =
        operations::send_file(ada, chat, {.content = content, .message = {.text = "My cat"}}).wait().value();
    const auto file = views::message(ada, message)->file->id;
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    EXPECT_EQ(forward({message}).sent, 1);
    const auto copy = ben.find<std::string>("SELECT fileId FROM message WHERE conv = ?", cleos_chat).front();
    ASSERT_NE(copy, file);
    ASSERT_TRUE(becomes(cleo, copy, FileState::Saved));
    EXPECT_EQ(saved(cleo, copy), content);
    EXPECT_THAT(cleo.find<std::string>("SELECT text || ' / ' || fwd FROM message"),
                ElementsAre("My cat / Ada"));

    std::filesystem::remove(*views::file(ben, file)->saved_as);
    const auto missing = forward({message});
    EXPECT_EQ(missing.sent, 0);
    EXPECT_EQ(missing.failed, 1);
}

} // namespace
} // namespace velmo
