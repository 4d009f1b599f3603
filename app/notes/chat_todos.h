#pragma once
#include "app/model/app_model.h"
#include "app/model/row_list.h"

#include <QQmlParserStatus>

namespace velmo {

/// A line in the overview of all to-dos: a chat, the title of a list, or a to-do.
struct ChatTodoRow {
    Q_GADGET
    Q_PROPERTY(int kind MEMBER kind)
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString chat MEMBER chat)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(QString identity MEMBER identity)
    Q_PROPERTY(bool secret MEMBER secret)
    Q_PROPERTY(bool done MEMBER done)

public:
    int kind = 0; ///< a value of ChatTodos::Kind
    QString id;
    QString chat;
    QString text{};
    QString identity{}; ///< determines the colours of a chat's avatar
    bool secret = false;
    bool done = false;

    const QString& key() const { return id; }
    bool operator==(const ChatTodoRow&) const = default;
};

/// The to-dos of all chats that have lists, in the order of the chat list, with secret chats last.
class ChatTodos : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)
    /// Rows of ChatTodoRow.
    Q_PROPERTY(QAbstractItemModel* rows READ rows CONSTANT)
    Q_PROPERTY(bool empty READ empty NOTIFY changed)

public:
    enum Kind { Chat, Title, Todo };
    Q_ENUM(Kind)

    QAbstractItemModel* rows() { return &m_rows; }
    bool empty() const { return m_rows.rows().empty(); }

    Q_INVOKABLE void setDone(const QString& todo, bool done);
    Q_INVOKABLE void remove(const QString& todo);

Q_SIGNALS:
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;
    void read();

    AppModel* m_app = nullptr;
    RowList<ChatTodoRow> m_rows;
};

} // namespace velmo
