#pragma once
#include "app/chat/chat_item.h"

#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// What can be done with one message.
class MessageActions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has them")

public:
    explicit MessageActions(ChatView& view) : m_view(&view) {}

    /// Puts the emoji under the message, or takes it off when the user has put it there.
    Q_INVOKABLE void react(const velmo::ChatItem& item, const QString& emoji);
    Q_INVOKABLE void copy(const velmo::ChatItem& item);
    Q_INVOKABLE void copyText(const QString& text);
    /// On this computer.
    Q_INVOKABLE void remove(const velmo::ChatItem& item);
    Q_INVOKABLE void removeForEveryone(const velmo::ChatItem& item);
    /// Puts it on the chat's to-do list, and shows that.
    Q_INVOKABLE void addAsTodo(const velmo::ChatItem& item);
    /// Sends a message that failed once more.
    Q_INVOKABLE void retry(const velmo::ChatItem& item);
    /// Votes for that option of a poll, or takes the vote back.
    Q_INVOKABLE void vote(const velmo::ChatItem& item, int option);
    Q_INVOKABLE void retractVote(const velmo::ChatItem& item);
    Q_INVOKABLE void endPoll(const velmo::ChatItem& item);
    /// In the browser, or on the page that adds a contact.
    Q_INVOKABLE void openLink(const QString& link);

Q_SIGNALS:
    /// The user wants to end their poll, and is asked whether they really do.
    void pollEndWanted(const velmo::ChatItem& item);
    /// A message that failed is on its way again.
    void resent(const QString& message);

private:
    void send_anew(const ChatItem& item);
    void vote_for(const ChatItem& item, std::vector<std::int64_t> choices);

    ChatView* m_view;
};

} // namespace velmo
