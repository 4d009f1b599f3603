#pragma once
#include "app/chat/chat_item.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// What the user is writing in the open chat: a new message, an answer to one, or another text for one of
/// their own. It keeps a draft for every chat. ComposerBar.qml draws it.
class Composer : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")

public:
    explicit Composer(ChatView& view) : m_view(&view) {}

    /// Puts the text aside as the draft of the chat that was open, and takes up the draft of this one. Empty:
    /// none is open any more.
    void open(const QString& chat);

    /// The next message answers this one.
    Q_INVOKABLE void reply(const velmo::ChatItem& message);
    /// Writes another text for an own message.
    Q_INVOKABLE void edit(const velmo::ChatItem& message);
    /// Gives up the edit or the answer. False when there is none.
    bool escape();

private:
    ChatView* m_view;
};

} // namespace velmo
