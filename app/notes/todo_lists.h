#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"
#include "messenger/todos.h"

#include <QQmlParserStatus>

#include <map>

namespace velmo {

struct TodoRow {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(QString message MEMBER message)
    Q_PROPERTY(bool done MEMBER done)

public:
    QString id;
    QString text;
    QString message; ///< the message that it was made from; empty if there is none
    bool done = false;

    const QString& key() const { return id; }
    bool operator==(const TodoRow&) const = default;
};

struct TodoListRow {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString title MEMBER title)
    Q_PROPERTY(QAbstractItemModel* todos MEMBER todos)

public:
    QString id;
    QString title;                       ///< may be empty
    QAbstractItemModel* todos = nullptr; ///< rows of TodoRow

    const QString& key() const { return id; }
    bool operator==(const TodoListRow&) const = default;
};

/// The to-do lists of a chat, or the user's own for an empty chat, and all actions on them.
class TodoLists : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(QString chat READ chat WRITE set_chat NOTIFY chatChanged REQUIRED)
    /// Rows of TodoListRow, with the oldest first.
    Q_PROPERTY(QAbstractItemModel* lists READ lists CONSTANT)
    /// The first open to-do, and how many others there are.
    Q_PROPERTY(velmo::TodoRow next READ next NOTIFY nextChanged)
    Q_PROPERTY(int more READ more NOTIFY nextChanged)
    /// The list or to-do whose text is being edited; empty if there is none.
    Q_PROPERTY(QString editing READ editing NOTIFY editingChanged)

public:
    ~TodoLists() override { keep_written(); }

    const QString& chat() const { return m_chat; }
    void set_chat(const QString& chat);
    QAbstractItemModel* lists() { return &m_lists; }
    const TodoRow& next() const { return m_next; }
    int more() const { return m_more; }
    const QString& editing() const { return m_editing; }

    /// Adds a list without a title, which the user can then enter.
    Q_INVOKABLE void addList();
    Q_INVOKABLE void deleteList(const QString& list);
    Q_INVOKABLE void deleteDone(const QString& list);
    /// Without a list, adds to the first one, which is created if necessary. Returns false if the text is
    /// blank.
    Q_INVOKABLE bool add(const QString& list, const QString& text);
    Q_INVOKABLE void setDone(const QString& todo, bool done);
    Q_INVOKABLE void remove(const QString& todo);
    /// Starts editing a title or a to-do. An edit in progress elsewhere is saved.
    Q_INVOKABLE void edit(const QString& id);
    Q_INVOKABLE void write(const QString& text) { m_written = text; }
    Q_INVOKABLE void finishEdit() { edit({}); }
    Q_INVOKABLE void cancelEdit();

Q_SIGNALS:
    void chatChanged();
    void nextChanged();
    /// A new to-do couldn't be stored. Its text should be put back where the user wrote it.
    void refused(const QString& list, const QString& text);
    void editingChanged();

private:
    void classBegin() override {}
    void componentComplete() override;

    void read();
    void show_next(const std::vector<TodoList>& lists);
    void keep_written();
    void set_editing(const QString& id);

    AppModel* m_app = nullptr;
    QString m_chat;
    /// Each list keeps its model, so that its rows aren't recreated.
    std::map<std::string, std::unique_ptr<RowList<TodoRow>>> m_todos;
    RowList<TodoListRow> m_lists;
    TodoRow m_next;
    int m_more = 0;
    QString m_editing;
    std::optional<QString> m_written; ///< the edited text; no value if it is unchanged
};

} // namespace velmo
