/*
 * Steps for the notes panel of a chat and its to-do list. Most of them work through the window
 * with clicks and keys, while add_todo calls the messenger directly and waits for its answer. A
 * step that can't start returns an error text, and an empty result means success.
 */
#include "app/home/notes_panel.h"
#include "app/script/step.h"
#include "messenger/todos.h"

#include <algorithm>
#include <ranges>

namespace velmo {
namespace {

Routine<StepResult> notes(Actor& actor, std::string which) {
    auto& panel = *actor.home().notes();
    // Closing a closed panel succeeds, even without a visible chat, so this comes before the check
    // for one.
    if (which == "close" && !panel.shown())
        co_return {};
    if (actor.home().visible_chat().isEmpty())
        co_return std::unexpected("no notes");
    co_await actor.clear_the_way();
    if (which == "close") {
        co_await actor.click("notes-close");
        co_return {};
    }
    if (!panel.shown())
        co_await actor.click("chat-notes");
    const bool todos = which == "todos";
    if (panel.on_todos() != todos && panel.has_note())
        co_await actor.click(todos ? "notes-tab-1" : "notes-tab-0");
    co_return {};
}

Routine<StepResult> type_in_note(Actor& actor, std::string text) {
    if (!co_await actor.click("note-editor"))
        co_return std::unexpected("no notes");
    // Moves the cursor to the end of the note, so that the text is added after what is already
    // there and doesn't split it.
    actor.hand().press_key(Qt::Key_End, Qt::ControlModifier);
    actor.hand().type(QString::fromStdString(text));
    co_return {};
}

Routine<StepResult> add_todo(Actor& actor, std::string text) {
    if (actor.home().chat().isEmpty())
        co_return std::unexpected("no chat");
    // Waits for the outcome, so a failure is reported as the failure of this step.
    const auto added = co_await actor.outcome_of(
        operations::add_todo_to_chat(actor.app().messenger(), actor.home().chat().toStdString(), text));
    if (!added)
        co_return std::unexpected(added.error().message());
    co_return {};
}

/// Prefers the newest message from others, and takes the user's own only if there is none.
Routine<StepResult> add_newest_message(Actor& actor, std::string) {
    auto* chat = actor.chat();
    if (!chat)
        co_return std::unexpected("no message");
    for (const bool mine : {false, true}) {
        if (const auto place = chat->place_of_newest(mine)) {
            actor.hand().click(*place, Qt::RightButton);
            co_await actor.click("menu-todo");
            co_return {};
        }
    }
    co_return std::unexpected("no message");
}

} // namespace

std::span<const Step> notes_steps() {
    // Must be static, because the returned span refers to the array after the function has ended.
    static constexpr Step steps[] = {
        {"notes", notes},
        {"note-type", type_in_note},
        {"todo-add", add_todo},
        {"todo-from-last", add_newest_message},
    };
    return steps;
}

} // namespace velmo
