#include "app/chat/chat_history.h"
#include "app/chat/message_actions.h"
#include "app/chat/message_list.h"
#include "app/chat/selection.h"
#include "app/script/message_hand.h"
#include "app/script/step.h"
#include "core/json.h"

#include <algorithm>
#include <ranges>

namespace velmo {
namespace {

/// "mine" stands for the user's messages, anything else for those of other people.
Condition whose(const std::string& argument) { return argument == "mine" ? is_mine : is_theirs; }

Routine<bool> open_poll_form(Actor& actor) {
    co_return co_await actor.click_through({"attach", "attach-poll"}) &&
        co_await actor.reveal("poll-question");
}

Routine<StepResult> type(Actor& actor, std::string text) {
    if (!co_await go_to_chat(actor) || !co_await actor.write("composer", QString::fromStdString(text)))
        co_return std::unexpected("no chat");
    co_return {};
}

Routine<StepResult> send(Actor& actor, std::string) {
    if (!co_await go_to_chat(actor))
        co_return std::unexpected("no chat");
    // An empty message field has a record button instead of the send button.
    if (!find_element(actor.window(), "record"))
        co_await actor.click("send");
    co_return {};
}

Routine<StepResult> press_enter(Actor& actor, std::string) {
    if (!co_await go_to_chat(actor) || !co_await actor.click("composer"))
        co_return std::unexpected("no chat");
    actor.hand().press_key(Qt::Key_Return);
    co_return {};
}

/// Changes the text of the user's newest message, but doesn't send it yet.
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
    else // Other people's programs may offer more emoji, and so may a later version of this one.
        actor.chat()->actions()->react(*message, emoji);
    co_return {};
}

Routine<StepResult> react(Actor& actor, std::string emoji) {
    co_return co_await react_to(actor, is_theirs, QString::fromStdString(emoji));
}

Routine<StepResult> react_to_own(Actor& actor, std::string emoji) {
    co_return co_await react_to(actor, is_mine, QString::fromStdString(emoji));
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

/// Prints a line once the message is being sent again.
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

/// Creates a poll and sends it: "Lunch?|Pizza|Soup", with "|multi" at the end to allow several answers.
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

/// Clicks a button of the newest poll, if the poll has it.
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
    // Clicking the same answer again would take back the vote.
    if (!poll->message->poll->multi && options[*place].mine)
        co_return {};
    co_await reveal(actor, *poll);
    co_await actor.click(QString("opt-%1-%2").arg(poll->id()).arg(*place));
    co_return {};
}

Routine<StepResult> show_votes(Actor& actor, std::string) {
    co_return co_await click_in_poll(actor, "voters-");
}

Routine<StepResult> end_poll(Actor& actor, std::string) {
    const auto clicked = co_await click_in_poll(actor, "end-");
    if (clicked)
        co_await actor.click("dialog-confirm");
    co_return clicked;
}

/// Shows who has read the newest message that has read receipts.
Routine<StepResult> show_readers(Actor& actor, std::string) {
    const auto message =
        co_await find_newest(actor, [](const ChatItem& item) { return item.message->receipts.has_value(); });
    if (!message)
        co_return std::unexpected("no receipts");
    co_await unfold(actor, *message, "faces-" + message->id());
    co_return {};
}

/// Clicks the quote in the newest reply, which leads to the original message.
Routine<StepResult> jump_to_answered(Actor& actor, std::string) {
    const auto message =
        co_await find_newest(actor, [](const ChatItem& item) { return !item.quoted().isEmpty(); });
    if (!message || !co_await reveal(actor, *message) || !co_await actor.click("quote-" + message->id()))
        co_return std::unexpected("no reply");
    co_return {};
}

/// Selects the newest messages.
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

/// Selects text in a message by dragging over it.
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
