#include "messenger/todos.h"

#include "messenger/tests/chat_test.h"

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct TodoTest : ChatTest {
    /// Each list as "title: open, (done)".
    std::vector<std::string> lists(const std::string& conversation) const {
        std::vector<std::string> lines;
        for (const auto& list : views::todo_lists(ada, conversation).value()) {
            auto& line = lines.emplace_back(list.title + ":");
            for (const auto& todo : list.todos)
                line += todo.done_at ? " (" + todo.text + ")" : " " + todo.text;
        }
        return lines;
    }
    std::string id_of(const std::string& text) const {
        return ada.find<std::string>("SELECT id FROM todo WHERE text = ?", text).at(0);
    }
};

TEST_F(TodoTest, ListsBelongToAChatOrToNone) {
    EXPECT_TRUE(operations::add_todo_to_chat(ada, chat, " Buy\n\n  milk \n").wait().value());
    EXPECT_FALSE(operations::add_todo_to_chat(ada, chat, " \n ").wait().value());
    const auto second = operations::create_todo_list(ada, chat, "Later").wait().value();
    ASSERT_TRUE(operations::add_todo_to_chat(ada, chat, "Call").wait());
    ASSERT_TRUE(operations::add_todo(ada, second, "Sleep").wait());
    ASSERT_TRUE(operations::add_todo_to_chat(ada, "", std::string(1200, 'x')).wait());
    EXPECT_THAT(lists(chat), ElementsAre("To-dos: Buy milk Call", "Later: Sleep"));
    EXPECT_THAT(lists(""), ElementsAre("To-dos: " + std::string(1000, 'x')));
    EXPECT_EQ(views::all_todo_lists(ada).value().size(), 3);

    ASSERT_TRUE(operations::set_todo_done(ada, id_of("Call"), true).wait());
    EXPECT_EQ(ada.expect<events::TodosChanged>().conversation, chat);
    ASSERT_TRUE(operations::set_todo_text(ada, id_of("Buy milk"), "Buy bread").wait());
    ASSERT_TRUE(operations::rename_todo_list(ada, second, "").wait());
    EXPECT_THAT(lists(chat), ElementsAre("To-dos: Buy bread (Call)", ": Sleep"));

    const auto first = views::todo_lists(ada, chat).value().at(0).id;
    ASSERT_TRUE(operations::delete_done_todos(ada, first).wait());
    ASSERT_TRUE(operations::set_todo_text(ada, id_of("Buy bread"), " ").wait());
    ASSERT_TRUE(operations::delete_todo_list(ada, second).wait());
    EXPECT_THAT(lists(chat), ElementsAre("To-dos:"));
    EXPECT_THAT(ada.find<std::string>("SELECT text FROM todo WHERE text = 'Sleep'"), IsEmpty());
}

TEST_F(TodoTest, AMessageBecomesATodoOfItsChat) {
    const auto message = send(ada, "See you\nat eight");
    ASSERT_TRUE(operations::add_message_as_todo(ada, message).wait());
    EXPECT_THAT(lists(chat), ElementsAre("To-dos: See you at eight"));
    EXPECT_EQ(views::todo_lists(ada, chat).value().at(0).todos.at(0).message, message);
    EXPECT_EQ(operations::add_message_as_todo(ada, "gone").wait().error(), MessengerError::UnknownMessage);
    EXPECT_THAT(waiting_of(ada), ElementsAre("text")); // nobody else is told
}

} // namespace
} // namespace velmo
