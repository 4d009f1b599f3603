#pragma once
#include "app/content/chat_file.h"
#include "app/content/chat_poll.h"
#include "app/content/chat_readers.h"
#include "app/content/content_kind.h"
#include "messenger/messages.h"

#include <QColor>
#include <QObject>
#include <QString>
#include <QVariant>

#include <memory>
#include <tuple>
#include <vector>

namespace velmo {

/// An emoji under a message.
struct ChatReaction {
    Q_GADGET
    Q_PROPERTY(QString emoji MEMBER emoji)
    Q_PROPERTY(int count MEMBER count)
    Q_PROPERTY(bool mine MEMBER mine)

public:
    QString emoji;
    int count;
    bool mine;
};

/// A message as the chat shows it, including what depends on the message above it. Copies are cheap because
/// they share the immutable message, so a menu can keep the item it was opened for.
struct ChatItem {
    Q_GADGET
    Q_PROPERTY(QString id READ id)
    /// The written text, or a description that replaces it.
    Q_PROPERTY(QString text READ text)
    /// What the message contains besides text, and its file, if any.
    Q_PROPERTY(Content::Kind content READ content)
    Q_PROPERTY(QVariant file READ file)
    Q_PROPERTY(QVariant poll READ poll)
    /// For the user's own messages in a group.
    Q_PROPERTY(QVariant readers READ readers)
    /// Whether it only describes an event in the chat.
    Q_PROPERTY(bool isEvent READ is_event)
    Q_PROPERTY(QString eventText READ event_text)
    Q_PROPERTY(QString eventSymbol READ event_symbol)

    Q_PROPERTY(QString author READ author)
    Q_PROPERTY(QString authorName READ author_name)
    Q_PROPERTY(QColor authorColor READ author_colour)
    Q_PROPERTY(bool mine READ mine)
    Q_PROPERTY(bool startsGroup MEMBER starts_group)
    /// Shown above the first message of a day.
    Q_PROPERTY(QString day MEMBER day)

    Q_PROPERTY(QString forwardedFrom READ forwarded_from)
    Q_PROPERTY(QString quoted READ quoted)
    Q_PROPERTY(QString quotedAuthor READ quoted_author)
    Q_PROPERTY(QString quotedText READ quoted_text)
    Q_PROPERTY(QColor quotedColor READ quoted_colour)

    Q_PROPERTY(QString time READ time)
    /// Everything about it for screen readers: the day if it is the first, who wrote what and when, and what
    /// has become of it.
    Q_PROPERTY(QString spoken READ spoken)
    /// When it was last edited, as text; empty if it never was.
    Q_PROPERTY(QString edited READ edited)
    Q_PROPERTY(bool disappears READ disappears)
    Q_PROPERTY(bool failed READ has_failed)
    /// It failed, but everything needed to send it again is still here.
    Q_PROPERTY(bool canRetry READ can_retry)
    /// Why it failed, as given by the server or the messenger.
    Q_PROPERTY(QString error READ error)
    /// The icon for how far one of the user's messages has got. Read messages have their own mark.
    Q_PROPERTY(QString progress READ progress)
    Q_PROPERTY(bool isRead READ is_read)
    Q_PROPERTY(QVariantList reactions READ reactions)
    Q_PROPERTY(bool canReply READ can_reply)
    Q_PROPERTY(bool canEdit READ can_edit)
    Q_PROPERTY(bool canCopy READ can_copy)
    /// False in secret chats.
    Q_PROPERTY(bool canForward READ can_forward)

public:
    std::shared_ptr<const MessageEntry> message;
    QString day;               ///< empty unless it is the first message of its day
    bool starts_group = false; ///< shown with its author

    QString id() const { return QString::fromStdString(message->id); }
    QString text() const;
    Content::Kind content() const { return Content::of(*message); }
    /// A ChatFile.
    QVariant file() const { return message->file ? QVariant::fromValue(ChatFile{message}) : QVariant(); }
    /// A ChatPoll.
    QVariant poll() const { return message->poll ? QVariant::fromValue(ChatPoll{message}) : QVariant(); }
    /// ChatReaders.
    QVariant readers() const {
        return message->receipts ? QVariant::fromValue(ChatReaders{message}) : QVariant();
    }
    bool is_event() const;
    QString event_text() const;
    QString event_symbol() const;

    QString author() const { return QString::fromStdString(message->author); }
    QString author_name() const;
    QColor author_colour() const;
    bool mine() const { return message->mine; }

    QString forwarded_from() const { return QString::fromStdString(message->forwarded_from.value_or("")); }
    QString quoted() const { return message->reply ? QString::fromStdString(message->reply->id) : QString(); }
    QString quoted_author() const;
    QString quoted_text() const;
    QColor quoted_colour() const;

    QString time() const;
    /// Only who wrote what.
    QString spoken_content() const;
    QString spoken() const;
    QString edited() const;
    bool disappears() const { return message->expires_at.has_value(); }
    bool has_failed() const { return message->status == MessageStatus::Failed; }
    bool can_retry() const { return has_failed() && !(message->file && ChatFile{message}.has_failed()); }
    QString error() const { return QString::fromStdString(message->error.value_or("")); }
    QString progress() const;
    bool is_read() const { return message->status == MessageStatus::Read; }
    QVariantList reactions() const;

    bool has_text() const { return message->text && !message->text->empty(); }
    bool can_reply() const;
    bool can_edit() const;
    bool can_copy() const { return has_text(); }
    bool can_forward() const;

    MessageCursor cursor() const { return {.ts = message->ts, .id = message->id}; }
    /// The order of messages.
    auto place() const { return std::tie(message->ts, message->id); }
    bool operator==(const ChatItem& other) const;
};

/// Creates the item for a message, given the one above it, if any.
ChatItem item_below(const ChatItem* above, std::shared_ptr<const MessageEntry> message);
std::vector<ChatItem> items_below(const ChatItem* above, std::vector<MessageEntry> messages);

} // namespace velmo
