/*
 * Steps that use the mouse and keyboard directly: keystrokes, clicks at a point, dropped files,
 * hovering and opening menus. Arguments are read and checked first, and a bad one returns an error
 * text before the hand does anything. Message steps take the newest message of one side, and the
 * other menus are opened through named elements, after the way to them is cleared.
 */
#include "app/script/keystroke.h"
#include "app/script/step.h"

namespace velmo {
namespace {

// Reads "120,45" as the point (120, 45). Without a comma the error is the expected form, and with
// one it names the first coordinate that isn't a number: "12,b" gives "Y".
std::expected<QPointF, std::string> read_point(std::string_view text, std::string_view form) {
    const auto parts = split(text, ',');
    if (!parts)
        return std::unexpected(std::string(form));
    const auto x = read_number(parts->first);
    const auto y = read_number(parts->second);
    if (!x || !y)
        return std::unexpected(x ? "Y" : "X");
    return QPointF(*x, *y);
}

/// Takes a keystroke such as "ctrl-k". "secondary-" means the same as "ctrl-".
Routine<StepResult> press_key(Actor& actor, std::string argument) {
    constexpr std::string_view other_name = "secondary-";
    // Replaces every occurrence, so "secondary-shift-k" becomes "ctrl-shift-k". The loop ends
    // because the replacement doesn't contain the text being searched for.
    for (auto place = argument.find(other_name); place != argument.npos; place = argument.find(other_name))
        argument.replace(place, other_name.size(), "ctrl-");
    const auto keystroke = parse_keystroke(argument);
    if (!keystroke)
        co_return std::unexpected(keystroke.error());
    actor.hand().press_key(keystroke->key, keystroke->modifiers, keystroke->text);
    co_return {};
}

Routine<StepResult> click(Actor& actor, std::string argument) {
    const auto place = read_point(argument, "click:X,Y");
    if (!place)
        co_return std::unexpected(place.error());
    actor.hand().click(*place);
    co_return {};
}

Routine<StepResult> drop(Actor& actor, std::string argument) {
    constexpr auto* form = "drop:X,Y|PATH";
    const auto parts = split(argument, '|');
    if (!parts)
        co_return std::unexpected(form);
    // The part before the bar is the point, and the rest names what is dropped there. A missing
    // bar and a missing comma both report the whole form.
    const auto place = read_point(parts->first, form);
    if (!place)
        co_return std::unexpected(place.error());
    actor.hand().drop(*place, files_of(parts->second));
    co_return {};
}

/// Where the user's newest message is, for "mine", otherwise the newest one from somebody else.
std::optional<QPointF> place_of_newest(const Actor& actor, std::string_view side) {
    // Every side except "mine" means other people. Without an open chat there is no place, so
    // hover and open_message_menu report that there is no such message.
    return actor.chat() ? actor.chat()->place_of_newest(side == "mine") : std::nullopt;
}

Routine<StepResult> hover(Actor& actor, std::string side) {
    const auto place = place_of_newest(actor, side);
    if (!place)
        co_return std::unexpected("no such message");
    actor.hand().move_to(*place);
    co_return {};
}

Routine<StepResult> open_message_menu(Actor& actor, std::string side) {
    const auto place = place_of_newest(actor, side);
    if (!place)
        co_return std::unexpected("no such message");
    actor.hand().click(*place, Qt::RightButton);
    co_return {};
}

Routine<StepResult> open_chat_menu(Actor& actor, std::string chat) {
    co_await actor.clear_the_way();
    // The argument is the chat's id, not its title as in the step that opens a chat.
    const auto row = "conv-" + QString::fromStdString(chat);
    if (!actor.app().chat(chat) || !co_await actor.reveal_row("chats", row))
        co_return std::unexpected("no such chat");
    co_await actor.click(row, Qt::RightButton);
    co_return {};
}

// Clears the way first, since an open menu or dialog could cover the button.
Routine<StepResult> click_button(Actor& actor, QString button) {
    co_await actor.clear_the_way();
    if (!co_await actor.click(std::move(button)))
        co_return std::unexpected("no New button");
    co_return {};
}
Routine<StepResult> open_new_menu(Actor& actor, std::string) {
    co_return co_await click_button(actor, "new");
}
Routine<StepResult> open_status_menu(Actor& actor, std::string) {
    co_return co_await click_button(actor, "my-status");
}

} // namespace

std::span<const Step> pointer_steps() {
    static constexpr Step steps[] = {
        {"key", press_key},
        {"click", click},
        {"drop", drop},
        {"hover", hover},
        {"menu", open_message_menu},
        {"menu-row", open_chat_menu},
        {"new-menu", open_new_menu},
        {"status-menu", open_status_menu},
    };
    return steps;
}

} // namespace velmo
