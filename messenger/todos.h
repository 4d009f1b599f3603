#pragma once
#include "messenger/operation.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The user's private to-do lists. A list belongs to a chat, or to none, in which case its conversation is
/// empty. To-dos never leave this PC. Changes are reported as TodosChanged (see messenger/event.h).
namespace velmo {

class Messenger;

struct Todo {
    std::string id;
    std::string text;
    /// The message that it was made from, which may have been deleted since.
    std::optional<std::string> message;
    std::optional<std::int64_t> done_at; ///< in milliseconds since 1970; nothing while it is open
    bool operator==(const Todo&) const = default;
};

struct TodoList {
    std::string id;
    std::string conversation;
    std::string title; ///< may be empty
    std::vector<Todo> todos;
    bool operator==(const TodoList&) const = default;
};

namespace views {

/// The lists of a chat, or the user's own for an empty conversation. Lists and their to-dos are sorted by
/// age, with the oldest first.
Result<std::vector<TodoList>> todo_lists(const Messenger& messenger, std::string_view conversation);
/// The lists of all chats that have any, and the user's own.
Result<std::vector<TodoList>> all_todo_lists(const Messenger& messenger);

} // namespace views

namespace operations {

/// Returns the id of the new list.
Operation<std::string> create_todo_list(Messenger& messenger, std::string conversation,
                                        std::string title = {});
Operation<> rename_todo_list(Messenger& messenger, std::string list, std::string title);
/// Deletes a list and its to-dos.
Operation<> delete_todo_list(Messenger& messenger, std::string list);
Operation<> delete_done_todos(Messenger& messenger, std::string list);

/// Adds a to-do to a list. Several lines of text become one; returns false if nothing is left of it.
Operation<bool> add_todo(Messenger& messenger, std::string list, std::string text);
/// Adds a to-do to the first list of a chat, which is created if there is none.
Operation<bool> add_todo_to_chat(Messenger& messenger, std::string conversation, std::string text);
/// Turns a message into a to-do in the first list of its chat.
Operation<> add_message_as_todo(Messenger& messenger, std::string message);
Operation<> set_todo_done(Messenger& messenger, std::string todo, bool done);
/// An empty text deletes the to-do.
Operation<> set_todo_text(Messenger& messenger, std::string todo, std::string text);
Operation<> delete_todo(Messenger& messenger, std::string todo);

} // namespace operations
} // namespace velmo
