#pragma once
#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// Finds messages in the open chat. FindBar.qml draws it, and the rows mark what it found.
class ChatFind : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(bool active READ is_active NOTIFY changed)
    /// What is searched for; empty while the find bar is closed.
    Q_PROPERTY(QString query READ query NOTIFY changed)
    /// The hit that the user has gone to; empty without one.
    Q_PROPERTY(QString current READ current NOTIFY changed)

public:
    explicit ChatFind(ChatView& view) : m_view(&view) {}

    bool is_active() const { return m_active; }
    QString query() const { return {}; }
    QString current() const { return {}; }

    /// Searches once more, since messages came, went or changed. The user stays where they are.
    void refresh();
    /// False when it is closed already.
    Q_INVOKABLE bool close();

Q_SIGNALS:
    void changed();

private:
    ChatView* m_view;
    bool m_active = false;
};

} // namespace velmo
