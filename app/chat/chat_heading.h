#pragma once
#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// Who the open chat is with and what they are doing. ChatHeader.qml shows it.
class ChatHeading : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(QString title READ title NOTIFY changed)
    /// Whether they are typing or online; empty if neither, or if they don't want to be seen. For a group,
    /// the number of members.
    Q_PROPERTY(QString status READ status NOTIFY changed)

public:
    explicit ChatHeading(const ChatView& view) : m_view(&view) {}

    QString title() const;
    QString status() const;
    /// Emits changes whenever necessary.
    void follow();

Q_SIGNALS:
    void changed();

private:
    const ChatView* m_view;
};

} // namespace velmo
