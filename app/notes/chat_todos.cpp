#include "app/notes/chat_todos.h"

#include "app/locale/texts.h"
#include "messenger/todos.h"

#include <algorithm>

namespace velmo {
namespace {

void add_list(std::vector<ChatTodoRow>& rows, const TodoList& list, const QString& chat) {
    if (list.todos.empty())
        return;
    const auto title = list.title.empty() ? "Untitled list" : QString::fromStdString(list.title);
    rows.push_back(
        {.kind = ChatTodos::Title, .id = QString::fromStdString(list.id), .chat = chat, .text = title});
    for (const auto& todo : list.todos)
        rows.push_back({.kind = ChatTodos::Todo,
                        .id = QString::fromStdString(todo.id),
                        .chat = chat,
                        .text = QString::fromStdString(todo.text),
                        .done = todo.done_at.has_value()});
}

} // namespace

void ChatTodos::componentComplete() {
    m_app->follow(this, [this](const events::TodosChanged&) { read(); });
    connect(m_app, &AppModel::chatsChanged, this, &ChatTodos::read);
    connect(m_app, &AppModel::refreshed, this, &ChatTodos::read);
    read();
}

void ChatTodos::setDone(const QString& todo, bool done) {
    operations::set_todo_done(m_app->messenger(), todo.toStdString(), done);
}

void ChatTodos::remove(const QString& todo) {
    operations::delete_todo(m_app->messenger(), todo.toStdString());
}

void ChatTodos::read() {
    const auto lists = views::all_todo_lists(m_app->messenger());
    if (!lists)
        return;
    std::vector<ChatTodoRow> rows;
    for (const bool secret : {false, true}) {
        for (const ChatEntry& chat : m_app->chats()) {
            if ((chat.kind == ChatKind::Secret) != secret ||
                std::ranges::find(*lists, chat.id, &TodoList::conversation) == lists->end())
                continue;
            const auto id = QString::fromStdString(chat.id);
            rows.push_back({.kind = ChatTodos::Chat,
                            .id = id,
                            .chat = id,
                            .text = one_line(chat.title),
                            .identity = QString::fromStdString(chat.peer.value_or(chat.id)),
                            .secret = secret});
            for (const auto& list : *lists)
                if (list.conversation == chat.id)
                    add_list(rows, list, id);
        }
    }
    m_rows.show(std::move(rows));
    Q_EMIT changed();
}

} // namespace velmo
