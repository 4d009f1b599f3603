#pragma once
#include "messenger/messages.h"

#include <QObject>
#include <QString>

#include <memory>
#include <tuple>
#include <vector>

namespace velmo {

/// A message as the chat shows it: the message, and what follows from the one above it. Copies are cheap:
/// they share the message, which never changes. So a menu can keep the item that it was opened on.
struct ChatItem {
    Q_GADGET
    Q_PROPERTY(QString id READ id)
    Q_PROPERTY(QString text READ text)
    Q_PROPERTY(QString author READ author)
    Q_PROPERTY(QString authorName READ author_name)
    Q_PROPERTY(bool mine READ mine)
    Q_PROPERTY(bool startsGroup MEMBER starts_group)

public:
    std::shared_ptr<const MessageEntry> message;
    bool starts_day = false;   ///< the first of its day
    bool starts_group = false; ///< shown with its author

    QString id() const { return QString::fromStdString(message->id); }
    QString text() const { return QString::fromStdString(message->text.value_or("")); }
    QString author() const { return QString::fromStdString(message->author); }
    QString author_name() const { return QString::fromStdString(message->author_name); }
    bool mine() const { return message->mine; }

    MessageCursor cursor() const { return {.ts = message->ts, .id = message->id}; }
    /// By which messages are in order.
    auto place() const { return std::tie(message->ts, message->id); }
    bool operator==(const ChatItem& other) const;
};

/// A message below another one, or below none.
ChatItem item_below(const ChatItem* above, std::shared_ptr<const MessageEntry> message);
std::vector<ChatItem> items_below(const ChatItem* above, std::vector<MessageEntry> messages);

} // namespace velmo
