#pragma once
#include "app/chat/chat_item.h"

#include <QtQml/qqmlregistration.h>

namespace velmo {

class ChatView;

/// The messages that the user has selected in order to do something with all of them. While the selection is
/// active, a click on a message selects or deselects it.
class Selection : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has one")
    /// True even if nothing is selected yet.
    Q_PROPERTY(bool active READ is_active NOTIFY changed)
    Q_PROPERTY(QStringList messages READ messages NOTIFY changed)
    /// Whether they can also be deleted for others, because all of them are the user's own.
    Q_PROPERTY(bool canDeleteForEveryone READ can_delete_for_everyone NOTIFY changed)
    Q_PROPERTY(bool canForward READ can_forward NOTIFY changed)

public:
    explicit Selection(ChatView& view);

    bool is_active() const { return m_active; }
    /// The ids of the messages.
    QStringList messages() const;
    bool can_delete_for_everyone() const;
    /// Whether at least one of them can be forwarded.
    bool can_forward() const { return !forwardable().isEmpty(); }

    /// Starts with one message.
    Q_INVOKABLE void start(const velmo::ChatItem& item);
    Q_INVOKABLE void toggle(const velmo::ChatItem& item);
    /// Returns false if it wasn't active.
    Q_INVOKABLE bool stop();
    Q_INVOKABLE void remove();
    Q_INVOKABLE void removeForEveryone();
    /// Asks for the chats. The selection stays until the messages are being sent.
    Q_INVOKABLE void forward();

    /// Removes messages that no longer exist.
    void refresh();

Q_SIGNALS:
    void changed();

private:
    void take_news(const ChatItem& item);
    std::vector<std::string> take_all();
    /// The ids of those that can be forwarded, with the oldest first.
    QStringList forwardable() const;

    ChatView* m_view;
    bool m_active = false;
    std::vector<ChatItem> m_items;
};

} // namespace velmo
