#include "app/chat/chat_item.h"

#include <QDateTime>

namespace velmo {
namespace {

/// Later messages of the same author have a head of their own again.
constexpr std::int64_t group_time = 5 * 60 * 1000;

/// Lines of the chat itself have no author.
bool has_author(const MessageEntry& message) {
    return message.kind != MessageKind::System && message.kind != MessageKind::Call;
}

QDate day_of(const MessageEntry& message) { return QDateTime::fromMSecsSinceEpoch(message.ts).date(); }

bool continues(const MessageEntry& above, const MessageEntry& message) {
    return has_author(above) && above.author == message.author && message.ts - above.ts <= group_time &&
           !message.forwarded_from;
}

} // namespace

bool ChatItem::operator==(const ChatItem& other) const {
    return starts_day == other.starts_day && starts_group == other.starts_group &&
           (message == other.message || *message == *other.message);
}

ChatItem item_below(const ChatItem* above, std::shared_ptr<const MessageEntry> message) {
    const bool starts_day = !above || day_of(*above->message) != day_of(*message);
    const bool starts_group = has_author(*message) && (starts_day || !continues(*above->message, *message));
    return {.message = std::move(message), .starts_day = starts_day, .starts_group = starts_group};
}

std::vector<ChatItem> items_below(const ChatItem* above, std::vector<MessageEntry> messages) {
    std::vector<ChatItem> items;
    items.reserve(messages.size());
    for (MessageEntry& message : messages) {
        items.push_back(item_below(above, std::make_shared<const MessageEntry>(std::move(message))));
        above = &items.back();
    }
    return items;
}

} // namespace velmo
