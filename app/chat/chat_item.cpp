/*
 * Turns a stored message into what a row of the chat shows and what is spoken for it.
 * items_below() wraps messages in items from top to bottom, and item_below() compares each with
 * the one above to decide whether it gets a day label and starts a group. Those two results are
 * stored, so they must be built again when the row above changes. Texts, names and icons are
 * instead worked out from the message at each call.
 */
#include "app/chat/chat_item.h"

#include "app/locale/dates.h"
#include "app/locale/texts.h"
#include "app/ui/avatar.h"
#include "app/ui/theme.h"

#include <QDateTime>

#include <algorithm>

namespace velmo {
namespace {

using locale::DateStyle;

/// After this many milliseconds, the next message of the same author gets a header again.
constexpr std::int64_t group_time = 300'000;

/// Lines about events in the chat have no author.
bool is_event(const MessageEntry& message) { return traits_of(message.kind).is_event; }

// A day begins at midnight in the local time zone, which fromMSecsSinceEpoch() uses by default.
QDate day_of(std::int64_t time) { return QDateTime::fromMSecsSinceEpoch(time).date(); }

bool continues(const MessageEntry& above, const MessageEntry& message) {
    // The time is measured from the message directly above, not from the header, so messages of
    // one author at 0, 4 and 8 minutes form one group. A gap of exactly 5 minutes still continues
    // it, a millisecond more doesn't. A forwarded message never continues a group.
    return !is_event(above) && above.author == message.author && message.ts - above.ts <= group_time &&
           !message.forwarded_from;
}

QString label_of_day(std::int64_t time) {
    // The label is made when the item is built, so after midnight "Today" stays until the items
    // are built again. As operator== compares the labels, the row is then updated.
    switch (locale::days_ago(time)) {
    case 0:
        return "Today";
    case 1:
        return "Yesterday";
    default:
        const bool this_year = day_of(time).year() == QDate::currentDate().year();
        return locale::format_date(time, this_year ? DateStyle::WeekdayDayMonth : DateStyle::DayMonthYear);
    }
}

QString name_or(const std::string& name, const char* otherwise) {
    return name.empty() ? otherwise : QString::fromStdString(name);
}

/// What a file is, for people who can't see it.
QString spoken_file(const ChatFile& file, Content::Kind kind) {
    switch (kind) {
    case Content::Picture:
        return "Picture " + file.name();
    case Content::Sticker:
        return "Sticker " + file.sticker_emoji();
    case Content::Voice:
        return "Voice note, " + format_length(file.duration());
    default:
        return "File " + file.name();
    }
}

/// The state that others see as an icon.
QString spoken_status(MessageStatus status) {
    // Received and Seen say nothing, and spoken() drops the empty text. Without a default,
    // compilers can warn about a status that is missing here.
    switch (status) {
    case MessageStatus::Queued:
        return "waiting to be sent";
    case MessageStatus::Sent:
        return "sent";
    case MessageStatus::Delivered:
        return "delivered";
    case MessageStatus::Read:
        return "read";
    case MessageStatus::Failed:
        return "not sent";
    case MessageStatus::Received:
    case MessageStatus::Seen:
        break;
    }
    return {};
}

} // namespace

QString ChatItem::text() const {
    QString text = QString::fromStdString(message->text.value_or(""));
    switch (message->kind) {
    case MessageKind::Poll:
        return "📊 " + text;
    case MessageKind::Other:
        return "This message needs a newer version of velmo.";
    case MessageKind::Text:
    case MessageKind::File:
    case MessageKind::System:
    case MessageKind::Call:
        break;
    }
    return text;
}

// The qualified name reaches the free function; inside the class, the plain one means this method,
// which takes no message.
bool ChatItem::is_event() const { return velmo::is_event(*message); }

QString ChatItem::event_text() const {
    // Keeps the note left-to-right, even when it begins with a right-to-left name.
    constexpr QChar rightwards(0x200E);
    return rightwards + QString::fromStdString(message->text.value_or(""));
}

QString ChatItem::event_symbol() const { return message->kind == MessageKind::Call ? "phone" : "info"; }

QString ChatItem::author_name() const {
    return name_or(message->author_name, message->mine ? "You" : "Unknown");
}

QColor ChatItem::author_colour() const { return colour_of(author()); }

QString ChatItem::quoted_author() const {
    const auto& reply = message->reply;
    if (!reply || reply->missing)
        return "Deleted message";
    return name_or(reply->author_name, reply->mine ? "You" : "Unknown");
}

QString ChatItem::quoted_text() const {
    const auto& reply = message->reply;
    if (!reply || reply->missing)
        return {};
    if (reply->text && !reply->text->empty())
        return one_line(*reply->text);
    return reply->kind == MessageKind::File ? "Attachment" : "Message";
}

QColor ChatItem::quoted_colour() const {
    const auto& reply = message->reply;
    return !reply || reply->missing ? theme().text_secondary()
                                    : colour_of(QString::fromStdString(reply->author));
}

QString ChatItem::time() const { return locale::format_time(message->ts); }

QString ChatItem::edited() const {
    if (!message->edited_at)
        return {};
    return QStringLiteral("Edited %1 at %2")
        .arg(locale::format_date(*message->edited_at, DateStyle::DayMonthYearShort),
             locale::format_time(*message->edited_at));
}

QString ChatItem::spoken_content() const {
    if (is_event())
        return event_text();
    QStringList parts;
    if (message->forwarded_from)
        parts += "forwarded from " + in_its_own_direction(forwarded_from());
    if (message->reply)
        parts += QString("in reply to %1: %2").arg(in_its_own_direction(quoted_author()), quoted_text());
    if (message->file)
        parts += spoken_file(ChatFile{message}, content());
    parts += text();
    // Drops absent parts, such as the text of a picture without a caption. A reply with a picture
    // reads like "Mia: in reply to You: Hello, Picture a.png, Nice one".
    parts.removeAll({});
    return in_its_own_direction(author_name()) + ": " + parts.join(", ");
}

QString ChatItem::spoken() const {
    // The day is empty unless the message is the first of its day, so it is spoken just there. For
    // an event, nothing but the day and its text is spoken.
    QStringList parts{day, spoken_content()};
    if (!is_event()) {
        parts += {time(), edited(), spoken_status(message->status)};
        for (const ReactionGroup& group : message->reactions)
            parts += QString("%1 %2").arg(QString::fromStdString(group.emoji)).arg(group.authors.size());
    }
    parts.removeAll({});
    return parts.join(", ");
}

QString ChatItem::progress() const {
    switch (message->status) {
    case MessageStatus::Queued:
        return "clock";
    case MessageStatus::Sent:
        return "check";
    case MessageStatus::Delivered:
        return "circle-check";
    case MessageStatus::Failed:
        return "circle-alert";
    case MessageStatus::Read:
    case MessageStatus::Received:
    case MessageStatus::Seen:
        break;
    }
    return {};
}

QVariantList ChatItem::reactions() const {
    QVariantList reactions;
    for (const ReactionGroup& group : message->reactions)
        reactions.append(QVariant::fromValue(ChatReaction{.emoji = QString::fromStdString(group.emoji),
                                                          .count = static_cast<int>(group.authors.size()),
                                                          .mine = group.mine}));
    return reactions;
}

bool ChatItem::can_reply() const { return !is_event() && message->kind != MessageKind::Other; }

bool ChatItem::can_edit() const {
    return message->mine && has_text() && traits_of(message->kind).is_editable;
}

bool ChatItem::can_forward() const {
    // A message with a file needs the file itself: until is_here() is true, not even its text can
    // be forwarded.
    return traits_of(message->kind).can_be_forwarded &&
           (message->file ? ChatFile{message}.is_here() : has_text());
}

bool ChatItem::operator==(const ChatItem& other) const {
    // Loading messages again wraps each one anew, so equal messages can have different pointers.
    // The pointers are just a shortcut; comparing the contents keeps ChatHistory::set() from
    // reporting rows that haven't changed.
    return day == other.day && starts_group == other.starts_group &&
           (message == other.message || *message == *other.message);
}

ChatItem item_below(const ChatItem* above, std::shared_ptr<const MessageEntry> message) {
    // Without a message above, a day always starts, and the next line then doesn't read *above,
    // which would be null. So the first loaded row has a label even if there are earlier messages
    // of that day.
    const bool starts_day = !above || day_of(above->message->ts) != day_of(message->ts);
    const bool starts_group = !is_event(*message) && (starts_day || !continues(*above->message, *message));
    // Must come before the return, which moves the message away.
    const QString day = starts_day ? label_of_day(message->ts) : QString();
    return {.message = std::move(message), .day = day, .starts_group = starts_group};
}

std::vector<ChatItem> items_below(const ChatItem* above, std::vector<MessageEntry> messages) {
    std::vector<ChatItem> items;
    items.reserve(messages.size());
    for (MessageEntry& message : messages) {
        // The message is moved into a shared constant object, so copies of the item share it. The
        // item passed in matters only for the first message; each later one is compared with the
        // item just added.
        items.push_back(item_below(above, std::make_shared<const MessageEntry>(std::move(message))));
        above = &items.back();
    }
    return items;
}

} // namespace velmo
