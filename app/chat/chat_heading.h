#pragma once
#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// Who the open chat is with, and what they are doing. ChatHeader.qml draws it.
class ChatHeading : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    Q_PROPERTY(QString title READ title NOTIFY changed)
    /// Whether they are typing, or else there; empty when they are neither, or don't want to be seen. Of a
    /// group, how many there are.
    Q_PROPERTY(QString status READ status NOTIFY changed)

public:
    explicit ChatHeading(const ChatView& view) : m_view(&view) {}

    QString title() const;
    QString status() const;
    /// Shows it anew whenever it changes.
    void follow();

Q_SIGNALS:
    void changed();

private:
    const ChatView* m_view;
};

} // namespace velmo
