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
    QString message; ///< that it was made from; empty without one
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
    QAbstractItemModel* todos = nullptr; ///< of TodoRow

    const QString& key() const { return id; }
    bool operator==(const TodoListRow&) const = default;
};

/// The to-do lists of a chat, or the user's own for an empty chat, and all that is done with them.
class TodoLists : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    Q_PROPERTY(QString chat READ chat WRITE set_chat NOTIFY chatChanged REQUIRED)
    /// Of TodoListRow, the oldest first.
    Q_PROPERTY(QAbstractItemModel* lists READ lists CONSTANT)
    /// The first to-do that isn't done, and how many more there are.
    Q_PROPERTY(velmo::TodoRow next READ next NOTIFY nextChanged)
    Q_PROPERTY(int more READ more NOTIFY nextChanged)
    /// The list or to-do whose text is being edited; empty while none is.
    Q_PROPERTY(QString editing READ editing NOTIFY editingChanged)

public:
    ~TodoLists() override { keep_written(); }

    const QString& chat() const { return m_chat; }
    void set_chat(const QString& chat);
    QAbstractItemModel* lists() { return &m_lists; }
    const TodoRow& next() const { return m_next; }
    int more() const { return m_more; }
    const QString& editing() const { return m_editing; }

    /// A new list without a title, which the user gives it then.
    Q_INVOKABLE void addList();
    Q_INVOKABLE void deleteList(const QString& list);
    Q_INVOKABLE void deleteDone(const QString& list);
    /// Without a list it goes into the first one, which is made if there is none. False for a blank text.
    Q_INVOKABLE bool add(const QString& list, const QString& text);
    Q_INVOKABLE void setDone(const QString& todo, bool done);
    Q_INVOKABLE void remove(const QString& todo);
    /// Begins to edit a title or a to-do. What was written in the place of another one is kept.
    Q_INVOKABLE void edit(const QString& id);
    Q_INVOKABLE void write(const QString& text) { m_written = text; }
    Q_INVOKABLE void finishEdit() { edit({}); }
    Q_INVOKABLE void cancelEdit();

Q_SIGNALS:
    void chatChanged();
    void nextChanged();
    /// What the user added to that list couldn't be stored: it belongs back where they wrote it.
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
    /// Each list keeps its model, so that the rows in it stay as they are.
    std::map<std::string, std::unique_ptr<RowList<TodoRow>>> m_todos;
    RowList<TodoListRow> m_lists;
    TodoRow m_next;
    int m_more = 0;
    QString m_editing;
    std::optional<QString> m_written; ///< none: nothing was changed
};

} // namespace velmo
