#include "app/notes/todo_lists.h"

#include "app/locale/texts.h"
#include "app/model/window_thread.h"

namespace velmo {
namespace {

bool is_list(const QString& id) { return id.startsWith("l:"); }

TodoRow row_of(const Todo& todo) {
    return {.id = QString::fromStdString(todo.id),
            .text = QString::fromStdString(todo.text),
            .message = QString::fromStdString(todo.message.value_or("")),
            .done = todo.done_at.has_value()};
}

} // namespace

void TodoLists::componentComplete() {
    m_app->follow(this, [this](const events::TodosChanged& event) {
        if (event.conversation == m_chat.toStdString())
            read();
    });
    connect(m_app, &AppModel::refreshed, this, &TodoLists::read);
    connect(m_app, &AppModel::leaving, this, &TodoLists::keep_written);
    read();
}

void TodoLists::set_chat(const QString& chat) {
    if (m_chat == chat)
        return;
    edit({});
    m_chat = chat;
    Q_EMIT chatChanged();
    if (m_app)
        read();
}

void TodoLists::addList() {
    when_done(operations::create_todo_list(m_app->messenger(), m_chat.toStdString()), this,
              [this](const Result<std::string>& list) {
                  if (!list)
                      return;
                  read();
                  edit(QString::fromStdString(*list));
              });
}

void TodoLists::deleteList(const QString& list) {
    operations::delete_todo_list(m_app->messenger(), list.toStdString());
}

void TodoLists::deleteDone(const QString& list) {
    operations::delete_done_todos(m_app->messenger(), list.toStdString());
}

bool TodoLists::add(const QString& list, const QString& text) {
    if (is_blank(text))
        return false;
    auto& messenger = m_app->messenger();
    when_done(list.isEmpty()
                  ? operations::add_todo_to_chat(messenger, m_chat.toStdString(), text.toStdString())
                  : operations::add_todo(messenger, list.toStdString(), text.toStdString()),
              this, [this, chat = m_chat, list, text](const Result<bool>& added) {
                  if (!added && chat == m_chat)
                      Q_EMIT refused(list, text);
              });
    return true;
}

void TodoLists::setDone(const QString& todo, bool done) {
    operations::set_todo_done(m_app->messenger(), todo.toStdString(), done);
}

void TodoLists::remove(const QString& todo) {
    operations::delete_todo(m_app->messenger(), todo.toStdString());
}

void TodoLists::edit(const QString& id) {
    keep_written();
    set_editing(id);
}

void TodoLists::keep_written() {
    const auto written = std::exchange(m_written, std::nullopt);
    if (!written)
        return;
    const auto id = m_editing.toStdString();
    if (is_list(m_editing))
        operations::rename_todo_list(m_app->messenger(), id, written->toStdString());
    else
        operations::set_todo_text(m_app->messenger(), id, written->toStdString());
}

void TodoLists::cancelEdit() {
    m_written.reset();
    set_editing({});
}

void TodoLists::read() {
    const auto lists = views::todo_lists(m_app->messenger(), m_chat.toStdString());
    if (!lists)
        return;
    std::vector<TodoListRow> rows;
    for (const auto& list : *lists) {
        auto& todos = m_todos[list.id];
        if (!todos)
            todos = std::make_unique<RowList<TodoRow>>();
        std::vector<TodoRow> todo_rows;
        std::ranges::transform(list.todos, std::back_inserter(todo_rows), row_of);
        todos->show(std::move(todo_rows));
        rows.push_back({.id = QString::fromStdString(list.id),
                        .title = QString::fromStdString(list.title),
                        .todos = todos.get()});
    }
    m_lists.show(std::move(rows));
    std::erase_if(m_todos, [&](const auto& todos) {
        return std::ranges::find(*lists, todos.first, &TodoList::id) == lists->end();
    });
    show_next(*lists);
}

void TodoLists::show_next(const std::vector<TodoList>& lists) {
    m_next = {};
    m_more = -1;
    for (const auto& list : lists)
        for (const auto& todo : list.todos)
            if (!todo.done_at && ++m_more == 0)
                m_next = row_of(todo);
    m_more = std::max(m_more, 0);
    Q_EMIT nextChanged();
}

void TodoLists::set_editing(const QString& id) {
    if (m_editing == id)
        return;
    m_editing = id;
    Q_EMIT editingChanged();
}

} // namespace velmo
