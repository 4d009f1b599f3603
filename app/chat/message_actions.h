#pragma once
#include "app/chat/chat_item.h"

#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// Actions on a single message.
class MessageActions : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has them")

public:
    explicit MessageActions(ChatView& view) : m_view(&view) {}

    /// Adds the user's reaction to a message, or removes it if it is already there.
    Q_INVOKABLE void react(const velmo::ChatItem& item, const QString& emoji);
    Q_INVOKABLE void copy(const velmo::ChatItem& item);
    Q_INVOKABLE void copyText(const QString& text);
    /// Only on this computer.
    Q_INVOKABLE void remove(const velmo::ChatItem& item);
    Q_INVOKABLE void removeForEveryone(const velmo::ChatItem& item);
    /// Adds it to the chat's to-do list and shows that.
    Q_INVOKABLE void addAsTodo(const velmo::ChatItem& item);
    /// Retries a failed message.
    Q_INVOKABLE void retry(const velmo::ChatItem& item);
    /// Votes for this option of a poll, or withdraws the vote.
    Q_INVOKABLE void vote(const velmo::ChatItem& item, int option);
    Q_INVOKABLE void retractVote(const velmo::ChatItem& item);
    Q_INVOKABLE void endPoll(const velmo::ChatItem& item);
    /// Opens the browser, or the page that adds a contact.
    Q_INVOKABLE void openLink(const QString& link);

Q_SIGNALS:
    /// The user wants to close their poll and should be asked for confirmation.
    void pollEndWanted(const velmo::ChatItem& item);
    /// A failed message is being sent again.
    void resent(const QString& message);

private:
    void send_anew(const ChatItem& item);
    void vote_for(const ChatItem& item, std::vector<std::int64_t> choices);

    ChatView* m_view;
};

} // namespace velmo
