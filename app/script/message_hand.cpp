/*
 * Brings the mouse to messages of the open chat. Steps first clear the window with go_to_chat,
 * pick a loaded message with find_newest, and let reveal scroll until touch reports a point inside
 * the visible list, which choose then right-clicks. Each round of scrolling measures the window
 * afresh, so nothing is remembered in between.
 */
#include "app/script/message_hand.h"

#include "app/chat/chat_history.h"
#include "app/chat/chat_view.h"
#include "app/chat/message_list.h"
#include "app/chat/selection.h"

#include <ranges>

namespace velmo {
namespace {

QString element_of(const ChatItem& item) { return "msg-" + item.id(); }

/// Where to point at a message. If it is out of view, `distance` says how far to scroll first.
struct Touch {
    QPointF place;
    qreal distance = 0;
};
std::optional<Touch> touch(const Actor& actor, const ChatItem& message) {
    const QQuickItem* list = find_element(actor.window(), "messages");
    if (!list || !actor.chat())
        return {};
    const QRectF view = list->mapRectToScene(list->boundingRect());
    const QQuickItem* row = find_element(actor.window(), element_of(message));
    if (!row) {
        // A message without a row has no position to measure, so its row number only gives the
        // direction and the distance is a guess of half a view. In a list 600 high, that is -300
        // towards newer messages and 300 towards older ones.
        const bool is_newer = actor.chat()->messages()->row_of(message.message->id) >
                              static_cast<const MessageList*>(list)->last_visible();
        return Touch(view.center(), is_newer ? -view.height() / 2 : view.height() / 2);
    }
    const qreal top = row->property("messageTop").toReal();
    const QPointF place = row->mapToScene({0.4 * row->width(), top + 14});
    const bool is_in_view = place.y() > view.top() && place.y() < view.bottom();
    // The hand scrolls from the middle of the list, as the message's own point is outside it. With
    // the middle at 400 and the message at 900, the distance is -500.
    return Touch(is_in_view ? place : view.center(), is_in_view ? 0 : view.center().y() - place.y());
}

} // namespace

Routine<bool> go_to_chat(Actor& actor) {
    co_await actor.clear_the_way();
    co_await actor.close_page();
    if (actor.chat() && actor.chat()->selection()->is_active())
        co_await actor.click("sel-cancel");
    co_return actor.chat() != nullptr;
}

Routine<std::optional<ChatItem>> find_newest(Actor& actor, Condition fits) {
    if (!co_await go_to_chat(actor))
        co_return std::nullopt;
    for (const ChatItem& item : actor.chat()->messages()->items() | std::views::reverse) {
        if (fits(item))
            co_return item;
    }
    co_return std::nullopt;
}

Routine<std::optional<QPointF>> reveal(Actor& actor, ChatItem message) {
    // The limit ends the search for a message that never comes into view.
    for (int tries = 0; tries < 1000; ++tries) {
        const auto found = touch(actor, message);
        if (!found)
            break;
        if (found->distance == 0)
            co_return found->place;
        actor.hand().scroll(found->place, found->distance);
        co_await actor.pause(std::chrono::milliseconds(5));
    }
    co_return std::nullopt;
}

Routine<bool> choose(Actor& actor, ChatItem message, QString entry) {
    const auto place = co_await reveal(actor, message);
    if (!place)
        co_return false;
    actor.hand().click(*place, Qt::RightButton);
    co_return co_await actor.click(std::move(entry));
}

Routine<> unfold(Actor& actor, ChatItem message, QString button) {
    const bool is_open = actor.chat()->property("unfolded").toStringList().contains(button);
    // The button is looked for only after scrolling, because a message out of view may have no row
    // yet.
    if (!is_open && co_await reveal(actor, message) && find_element(actor.window(), button))
        co_await actor.click(button);
}

} // namespace velmo
