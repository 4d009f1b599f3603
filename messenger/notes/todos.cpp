#include "messenger/todos.h"

#include "core/ids.h"
#include "core/secret.h"
#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/read.h"
#include "store/rows.h"

#include <fmt/format.h>

#include <map>

namespace velmo {
namespace {

constexpr std::size_t longest_todo = 1000; ///< in grapheme clusters, like the next one
constexpr std::size_t longest_title = 80;

/// A random UUID in upper case, in groups of 8, 4, 4, 4 and 12 digits.
std::string new_id() {
    auto bytes = random_bytes<16>();
    bytes[6] = (bytes[6] & 0x0f) | 0x40;
    bytes[8] = (bytes[8] & 0x3f) | 0x80;
    std::string id;
    for (std::size_t i = 0; i < bytes.size(); ++i)
        id += fmt::format("{}{:02X}", i == 4 || i == 6 || i == 8 || i == 10 ? "-" : "", bytes[i]);
    return id;
}

std::string on_one_line(std::string_view text, std::size_t longest) {
    if (text::is_blank(text))
        return {};
    std::string joined;
    for (const auto line : text::lines(text)) {
        const auto words = text::trim(line);
        if (!words.empty())
            joined += (joined.empty() ? "" : " ") + std::string(words);
    }
    return text::clip(joined, longest);
}

/// Returns the conversation whose to-dos changed, if any.
using Change = sqlite::Result<std::optional<std::string>>;

Change conversation_of_list(sqlite::Connection& db, std::string_view list) {
    return db.first<std::string>("SELECT conv FROM todoList WHERE id = ?", list);
}
Change conversation_of_todo(sqlite::Connection& db, std::string_view todo) {
    return db.first<std::string>("SELECT todoList.conv FROM todo JOIN todoList ON todoList.id = todo.conv "
                                 "WHERE todo.id = ?",
                                 todo);
}

/// Runs the body in a transaction and reports the change.
template <class Body> Result<> change(MessengerState& state, Body body) {
    const auto conversation = TRY(state.store->write(body));
    if (conversation)
        state.emit(events::TodosChanged{*conversation});
    return {};
}

sqlite::Result<std::string> make_list(sqlite::Connection& db, std::string_view conversation,
                                      std::string_view title) {
    auto id = "l:" + new_id();
    TRY(db.run("INSERT INTO todoList(id, conv, title, createdAt) VALUES (?, ?, ?, ?)", id, conversation,
               on_one_line(title, longest_title), now_ms()));
    return id;
}

sqlite::Result<std::string> first_list(sqlite::Connection& db, const std::string& conversation) {
    auto list = TRY(db.first<std::string>(
        "SELECT id FROM todoList WHERE conv = ? ORDER BY createdAt, rowid LIMIT 1", conversation));
    return list ? std::move(*list) : make_list(db, conversation, "To-dos");
}

sqlite::Result<void> insert(sqlite::Connection& db, std::string_view list, std::string_view text,
                            const std::optional<std::string>& message = {}) {
    TRY(db.run("INSERT INTO todo(id, conv, text, msg, doneAt, createdAt) VALUES (?, ?, ?, ?, NULL, ?)",
               new_id(), list, text, message, now_ms()));
    return {};
}

Result<std::string> create_todo_list(MessengerState& state, const std::string& conversation,
                                     const std::string& title) {
    auto list =
        TRY(state.store->write([&](sqlite::Connection& db) { return make_list(db, conversation, title); }));
    state.emit(events::TodosChanged{conversation});
    return list;
}

Result<> rename_todo_list(MessengerState& state, const std::string& list, const std::string& title) {
    return change(state, [&](sqlite::Connection& db) -> Change {
        TRY(db.run("UPDATE todoList SET title = ? WHERE id = ?", on_one_line(title, longest_title), list));
        return conversation_of_list(db, list);
    });
}

Result<> delete_todo_list(MessengerState& state, const std::string& list) {
    return change(state, [&](sqlite::Connection& db) -> Change {
        auto conversation = TRY(conversation_of_list(db, list));
        TRY(db.run("DELETE FROM todo WHERE conv = ?", list));
        TRY(db.run("DELETE FROM todoList WHERE id = ?", list));
        return conversation;
    });
}

Result<> delete_done_todos(MessengerState& state, const std::string& list) {
    return change(state, [&](sqlite::Connection& db) -> Change {
        TRY(db.run("DELETE FROM todo WHERE conv = ? AND doneAt IS NOT NULL", list));
        return conversation_of_list(db, list);
    });
}

Result<bool> add_todo(MessengerState& state, const std::string& list, const std::string& text) {
    const auto line = on_one_line(text, longest_todo);
    if (line.empty())
        return false;
    TRY(change(state, [&](sqlite::Connection& db) -> Change {
        TRY(insert(db, list, line));
        return conversation_of_list(db, list);
    }));
    return true;
}

Result<bool> add_todo_to_chat(MessengerState& state, const std::string& conversation,
                              const std::string& text) {
    const auto line = on_one_line(text, longest_todo);
    if (line.empty())
        return false;
    TRY(change(state, [&](sqlite::Connection& db) -> Change {
        TRY(insert(db, TRY(first_list(db, conversation)), line));
        return conversation;
    }));
    return true;
}

std::string text_of(const MessageRow& message, const std::optional<FileRow>& file) {
    if (auto text = on_one_line(message.text.value_or(""), longest_todo); !text.empty())
        return text;
    if (!file)
        return "Message";
    const FileKind kind = file->kind;
    switch (kind) {
    case FileKind::Voice:
        return "Voice message";
    case FileKind::Round:
        return "Video message";
    case FileKind::File:
    case FileKind::Image:
    case FileKind::Sticker:
    case FileKind::StickerSet:
        break;
    }
    const auto name = on_one_line(file->name, longest_todo);
    return name.empty() ? "Message" : name;
}

Result<> add_message_as_todo(MessengerState& state, const std::string& id) {
    const auto conversation = TRY(state.store->write([&](sqlite::Connection& db) -> Result<std::string> {
        const auto message = TRY(MessageRow::get(db, id));
        if (!message)
            return std::unexpected(MessengerError::UnknownMessage);
        const auto file =
            message->file_id ? TRY(FileRow::get(db, *message->file_id)) : std::optional<FileRow>();
        TRY(insert(db, TRY(first_list(db, message->conv)), text_of(*message, file), id));
        return message->conv;
    }));
    state.emit(events::TodosChanged{conversation});
    return {};
}

Result<> set_todo_done(MessengerState& state, const std::string& todo, bool done) {
    return change(state, [&](sqlite::Connection& db) -> Change {
        TRY(db.run("UPDATE todo SET doneAt = ? WHERE id = ?", done ? std::optional(now_ms()) : std::nullopt,
                   todo));
        return conversation_of_todo(db, todo);
    });
}

Result<> delete_todo(MessengerState& state, const std::string& todo) {
    return change(state, [&](sqlite::Connection& db) -> Change {
        auto conversation = TRY(conversation_of_todo(db, todo));
        TRY(db.run("DELETE FROM todo WHERE id = ?", todo));
        return conversation;
    });
}

Result<> set_todo_text(MessengerState& state, const std::string& todo, const std::string& text) {
    const auto line = on_one_line(text, longest_todo);
    if (line.empty())
        return delete_todo(state, todo);
    return change(state, [&](sqlite::Connection& db) -> Change {
        if (TRY(db.run("UPDATE todo SET text = ?1 WHERE id = ?2 AND text <> ?1", line, todo)) == 0)
            return std::nullopt;
        return conversation_of_todo(db, todo);
    });
}

using ListColumns = std::tuple<std::string, std::string, std::string>;
using TodoColumns = std::tuple<std::string, std::string, std::string, std::optional<std::string>,
                               std::optional<std::int64_t>>;

Result<std::vector<TodoList>> read_lists(sqlite::Connection& db, std::string_view which,
                                         std::string_view conversation) {
    std::vector<TodoList> lists;
    std::map<std::string, std::size_t> places;
    TRY((db.each<ListColumns>(
        [&](auto&& list) {
            auto& [id, conv, title] = list;
            places.emplace(id, lists.size());
            lists.push_back({.id = id, .conversation = conv, .title = title, .todos = {}});
        },
        fmt::format("SELECT id, conv, title FROM todoList WHERE {} ORDER BY createdAt, rowid", which),
        conversation)));
    TRY((db.each<TodoColumns>(
        [&](auto&& todo) {
            auto& [list, id, text, message, done_at] = todo;
            lists[places.at(list)].todos.push_back(
                {.id = id, .text = text, .message = message, .done_at = done_at});
        },
        fmt::format("SELECT conv, id, text, msg, doneAt FROM todo WHERE conv IN "
                    "(SELECT id FROM todoList WHERE {}) ORDER BY createdAt, rowid",
                    which),
        conversation)));
    return lists;
}

} // namespace

Result<std::vector<TodoList>> views::todo_lists(const Messenger& messenger, std::string_view conversation) {
    return read(messenger, "to-dos", [&](MessengerState&, sqlite::Connection& db) {
        return read_lists(db, "conv = ?", conversation);
    });
}

Result<std::vector<TodoList>> views::all_todo_lists(const Messenger& messenger) {
    return read(messenger, "to-dos",
                [&](MessengerState&, sqlite::Connection& db) { return read_lists(db, "conv >= ?", ""); });
}

namespace operations {

Operation<std::string> create_todo_list(Messenger& messenger, std::string conversation, std::string title) {
    return in_turn(messenger.state(), velmo::create_todo_list, std::move(conversation), std::move(title));
}
Operation<> rename_todo_list(Messenger& messenger, std::string list, std::string title) {
    return in_turn(messenger.state(), velmo::rename_todo_list, std::move(list), std::move(title));
}
Operation<> delete_todo_list(Messenger& messenger, std::string list) {
    return in_turn(messenger.state(), velmo::delete_todo_list, std::move(list));
}
Operation<> delete_done_todos(Messenger& messenger, std::string list) {
    return in_turn(messenger.state(), velmo::delete_done_todos, std::move(list));
}
Operation<bool> add_todo(Messenger& messenger, std::string list, std::string text) {
    return in_turn(messenger.state(), velmo::add_todo, std::move(list), std::move(text));
}
Operation<bool> add_todo_to_chat(Messenger& messenger, std::string conversation, std::string text) {
    return in_turn(messenger.state(), velmo::add_todo_to_chat, std::move(conversation), std::move(text));
}
Operation<> add_message_as_todo(Messenger& messenger, std::string message) {
    return in_turn(messenger.state(), velmo::add_message_as_todo, std::move(message));
}
Operation<> set_todo_done(Messenger& messenger, std::string todo, bool done) {
    return in_turn(messenger.state(), velmo::set_todo_done, std::move(todo), done);
}
Operation<> set_todo_text(Messenger& messenger, std::string todo, std::string text) {
    return in_turn(messenger.state(), velmo::set_todo_text, std::move(todo), std::move(text));
}
Operation<> delete_todo(Messenger& messenger, std::string todo) {
    return in_turn(messenger.state(), velmo::delete_todo, std::move(todo));
}

} // namespace operations
} // namespace velmo
