#include "app/chat/chat_history.h"
#include "app/chat/message_actions.h"
#include "app/chat/message_list.h"
#include "app/chat/selection.h"
#include "app/script/step.h"
#include "core/json.h"

#include <algorithm>
#include <ranges>

namespace velmo {
namespace {

using Condition = std::function<bool(const ChatItem&)>;

/// Nobody answers or picks what the chat itself says.
bool is_message(const ChatItem& item) { return !item.is_note(); }
bool is_mine(const ChatItem& item) { return is_message(item) && item.mine(); }
bool is_theirs(const ChatItem& item) { return is_message(item) && !item.mine(); }

/// "mine", or anything else for those of others.
Condition whose(const std::string& argument) { return argument == "mine" ? is_mine : is_theirs; }

QString element_of(const ChatItem& item) { return "msg-" + item.id(); }

/// Closes what lies over the open chat, and lets go of picked messages: they have no menus, and nothing can
/// be written meanwhile. False when no chat is open.
Routine<bool> go_to_chat(Actor& actor) {
    co_await actor.clear_the_way();
    co_await actor.close_page();
    if (actor.chat() && actor.chat()->selection()->is_active())
        co_await actor.click("sel-cancel");
    co_return actor.chat() != nullptr;
}

Routine<bool> open_poll_form(Actor& actor) {
    co_return co_await actor.click("attach") && co_await actor.reveal("poll-question");
}

/// The newest loaded message of that kind.
Routine<std::optional<ChatItem>> find_newest(Actor& actor, Condition fits) {
    if (!co_await go_to_chat(actor))
        co_return std::nullopt;
    for (const ChatItem& item : actor.chat()->messages()->items() | std::views::reverse) {
        if (fits(item))
            co_return item;
    }
    co_return std::nullopt;
}

/// Where a pointer touches a message that is in view, and how far the list must move otherwise.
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
        const bool is_newer = actor.chat()->messages()->row_of(message.message->id) >
                              static_cast<const MessageList*>(list)->last_visible();
        return Touch(view.center(), is_newer ? -view.height() / 2 : view.height() / 2);
    }
    const qreal top = row->property("messageTop").toReal();
    const QPointF place = row->mapToScene({0.4 * row->width(), top + 14});
    const bool is_in_view = place.y() > view.top() && place.y() < view.bottom();
    return Touch(is_in_view ? place : view.center(), is_in_view ? 0 : view.center().y() - place.y());
}

/// Scrolls to a message and gives the place where a pointer touches it.
Routine<std::optional<QPointF>> reveal(Actor& actor, ChatItem message) {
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

/// Opens the menu of a message, and takes one of its entries.
Routine<bool> choose(Actor& actor, ChatItem message, QString entry) {
    const auto place = co_await reveal(actor, message);
    if (!place)
        co_return false;
    actor.hand().click(*place, Qt::RightButton);
    co_return co_await actor.click(std::move(entry));
}

Routine<StepResult> type(Actor& actor, std::string text) {
    if (!co_await go_to_chat(actor) || !co_await actor.write("composer", QString::fromStdString(text)))
        co_return std::unexpected("no chat");
    co_return {};
}

Routine<StepResult> send(Actor& actor, std::string) {
    if (!co_await go_to_chat(actor) || !co_await actor.click("send"))
        co_return std::unexpected("no chat");
    co_return {};
}

Routine<StepResult> press_enter(Actor& actor, std::string) {
    if (!co_await go_to_chat(actor) || !co_await actor.click("composer"))
        co_return std::unexpected("no chat");
    actor.hand().press_key(Qt::Key_Return);
    co_return {};
}

/// Writes another text for the newest own message, and doesn't send it yet.
Routine<StepResult> edit(Actor& actor, std::string text) {
    const auto message = co_await find_newest(actor, is_mine);
    if (!message)
        co_return std::unexpected("no message of ours");
    if (message->can_edit() && co_await choose(actor, *message, "menu-edit"))
        co_await actor.write("composer", QString::fromStdString(text));
    co_return {};
}

Routine<StepResult> reply(Actor& actor, std::string argument) {
    const auto message = co_await find_newest(actor, whose(argument));
    if (!message)
        co_return std::unexpected("no message");
    if (message->can_reply())
        co_await choose(actor, *message, "menu-reply");
    co_return {};
}

Routine<StepResult> react_to(Actor& actor, Condition fits, QString emoji) {
    const auto message = co_await find_newest(actor, std::move(fits));
    if (!message)
        co_return std::unexpected("no message");
    const QStringList quick{"👍", "❤️", "😂", "👀", "😢", "✅"};
    if (quick.contains(emoji))
        co_await choose(actor, *message, QString("me-%1").arg(quick.indexOf(emoji)));
    else // Other people's programs may offer more, and so may this one some day.
        actor.chat()->actions()->react(*message, emoji);
    co_return {};
}

Routine<StepResult> react(Actor& actor, std::string emoji) {
    return react_to(actor, is_theirs, QString::fromStdString(emoji));
}

Routine<StepResult> react_to_own(Actor& actor, std::string emoji) {
    return react_to(actor, is_mine, QString::fromStdString(emoji));
}

Routine<StepResult> delete_for_everyone(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_mine);
    if (!message || !co_await choose(actor, *message, "menu-delete-for-everyone"))
        co_return std::unexpected("no message of ours");
    co_return {};
}

Routine<StepResult> find(Actor& actor, std::string text) {
    if (!co_await go_to_chat(actor))
        co_return std::unexpected("no chat");
    actor.hand().press_key(Qt::Key_F, Qt::ControlModifier);
    if (!text.empty())
        print_next_search(actor);
    co_await actor.write("find-input", QString::fromStdString(text));
    co_return {};
}

Routine<StepResult> scroll_to_top(Actor& actor, std::string) {
    if (!co_await go_to_chat(actor))
        co_return std::unexpected("no chat");
    constexpr qreal to_the_top = 1e7;
    actor.hand().scroll(middle_of(*find_element(actor.window(), "messages")), to_the_top);
    co_return {};
}

/// Prints that a message is on its way again, once it is.
void report_resent(Actor& actor, const QString& message) {
    auto* watch = new QObject(&actor);
    QObject::connect(actor.chat()->actions(), &MessageActions::resent, watch,
                     [watch, message](const QString& resent) {
                         if (resent != message)
                             return;
                         print_line(json::write(json::Object{{"resent", message.toStdString()}}));
                         watch->deleteLater();
                     });
    QObject::connect(actor.chat(), &ChatView::noticeChanged, watch, &QObject::deleteLater);
}

Routine<StepResult> retry(Actor& actor, std::string) {
    const auto message = co_await find_newest(
        actor, [](const ChatItem& item) { return item.message->status == MessageStatus::Failed; });
    if (!message || !co_await reveal(actor, *message) || !co_await actor.reveal("retry-" + message->id()))
        co_return std::unexpected("nothing failed");
    report_resent(actor, message->id());
    co_await actor.click("retry-" + message->id());
    co_return {};
}

/// Fills in a new poll and sends it: "Lunch?|Pizza|Soup", and "|multi" when one may choose several answers.
Routine<StepResult> ask(Actor& actor, std::string argument) {
    QStringList options = QString::fromStdString(argument).split('|');
    const QString question = options.takeFirst();
    const bool several = !options.isEmpty() && options.back() == "multi";
    if (several)
        options.removeLast();
    if (!co_await go_to_chat(actor) || !co_await open_poll_form(actor))
        co_return std::unexpected("no poll card");
    co_await actor.write("poll-question", question);
    for (qsizetype place = 0; place < options.size(); ++place)
        co_await actor.write(QString("poll-option-%1").arg(place), options[place]);
    if (several)
        co_await actor.click("poll-multi");
    co_await actor.click("poll-send");
    co_return {};
}

bool is_poll(const ChatItem& item) { return item.message->poll.has_value(); }

/// Clicks a button of the newest poll, if that has it.
Routine<StepResult> click_in_poll(Actor& actor, QString button) {
    const auto poll = co_await find_newest(actor, is_poll);
    if (!poll)
        co_return std::unexpected("no poll");
    if (co_await reveal(actor, *poll) && find_element(actor.window(), button + poll->id()))
        co_await actor.click(button + poll->id());
    co_return {};
}

Routine<StepResult> vote(Actor& actor, std::string argument) {
    const auto poll = co_await find_newest(actor, is_poll);
    if (!poll)
        co_return std::unexpected("no poll");
    const auto& options = poll->message->poll->options;
    const auto place = read_integer(argument);
    if (!place || *place < 0 || *place >= std::ssize(options))
        co_return std::unexpected("vote:N");
    // Another click would take it back.
    if (!poll->message->poll->multi && options[*place].mine)
        co_return {};
    co_await reveal(actor, *poll);
    co_await actor.click(QString("opt-%1-%2").arg(poll->id()).arg(*place));
    co_return {};
}

Routine<StepResult> show_votes(Actor& actor, std::string) { return click_in_poll(actor, "voters-"); }

Routine<StepResult> end_poll(Actor& actor, std::string) {
    const auto clicked = co_await click_in_poll(actor, "end-");
    if (clicked)
        co_await actor.click("dialog-confirm");
    co_return clicked;
}

/// Lists who has read the newest message of which that is known.
Routine<StepResult> show_readers(Actor& actor, std::string) {
    const auto message =
        co_await find_newest(actor, [](const ChatItem& item) { return item.message->receipts.has_value(); });
    if (!message)
        co_return std::unexpected("no receipts");
    const auto faces = "faces-" + message->id();
    if (!actor.chat()->property("unfolded").toStringList().contains(faces) &&
        co_await reveal(actor, *message) && find_element(actor.window(), faces))
        co_await actor.click(faces);
    co_return {};
}

/// Clicks the message that the newest reply answers.
Routine<StepResult> jump_to_answered(Actor& actor, std::string) {
    const auto message =
        co_await find_newest(actor, [](const ChatItem& item) { return !item.quoted().isEmpty(); });
    if (!message || !co_await reveal(actor, *message) || !co_await actor.click("quote-" + message->id()))
        co_return std::unexpected("no reply");
    co_return {};
}

/// Picks out the newest messages.
Routine<StepResult> select_newest(Actor& actor, std::string argument) {
    const auto count = read_count(argument);
    if (!count)
        co_return std::unexpected("select-last:N");
    if (*count == 0 || !co_await go_to_chat(actor))
        co_return {};
    std::vector<ChatItem> messages;
    for (const ChatItem& item : actor.chat()->messages()->items() | std::views::reverse) {
        if (messages.size() < *count && is_message(item))
            messages.push_back(item);
    }
    for (const ChatItem& message : messages) {
        if (!actor.chat()->selection()->is_active())
            co_await choose(actor, message, "menu-select");
        else if (const auto place = co_await reveal(actor, message))
            actor.hand().click(*place);
    }
    co_return {};
}

/// Drags over the text of a message.
Routine<StepResult> drag_over_text(Actor& actor, std::string argument) {
    const auto message = co_await find_newest(actor, whose(argument));
    if (!message || !co_await reveal(actor, *message))
        co_return std::unexpected("no such message");
    if (const QQuickItem* text = find_element(actor.window(), "text-" + message->id()))
        actor.hand().drag(text->mapToScene({2, 9}), text->mapToScene({200, 9}));
    co_return {};
}

} // namespace

std::span<const Step> chat_steps() {
    static constexpr Step steps[] = {
        {"type", type},
        {"send", send},
        {"enter", press_enter},
        {"edit", edit},
        {"reply", reply},
        {"react", react},
        {"react-mine", react_to_own},
        {"delete", delete_for_everyone},
        {"find", find},
        {"scroll-top", scroll_to_top},
        {"retry-last", retry},
        {"reply-jump", jump_to_answered},
        {"select-last", select_newest},
        {"poll", ask},
        {"vote", vote},
        {"votes", show_votes},
        {"end-poll", end_poll},
        {"receipts", show_readers},
        {"select", drag_over_text},
    };
    return steps;
}

} // namespace velmo
