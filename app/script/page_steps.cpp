/*
 * Steps that open, fill in and close the pages of the window, and the quick switcher. Most first
 * check that the element they need exists and return an error text if it doesn't, so a script has
 * to open a page before it uses it. Pages with a plain name come from one table, while targets
 * that need clicks or a message are handled separately in open. Rows of long lists are scrolled
 * into view before they are clicked.
 */
#include "app/contacts/picks.h"
#include "app/home/quick_switcher.h"
#include "app/script/message_hand.h"
#include "app/script/step.h"

#include <algorithm>
#include <ranges>

namespace velmo {

// Returns the first chat in the app's order whose title begins with this text, or null. The
// pointer leads into the app's own list, so take what you need from it before awaiting anything
// that may change the list.
const ChatEntry* chat_called(const Actor& actor, std::string_view title) {
    const auto& chats = actor.app().chats();
    const auto found =
        std::ranges::find_if(chats, [&](const ChatEntry& chat) { return begins_with(chat.title, title); });
    return found == chats.end() ? nullptr : &*found;
}

namespace {

constexpr std::pair<std::string_view, Home::Page> pages[] = {
    {"settings", Home::Settings},
    {"contacts", Home::Contacts},
    {"call", Home::CallLink},
    {"requests", Home::Requests},
    {"new-chat", Home::NewChat},
    {"info", Home::Info},
    {"add-contact", Home::AddContact},
    {"new-group", Home::NewGroup},
    {"new-secret", Home::NewSecretChat},
    {"todos", Home::Todos},
    {"licenses", Home::Licenses},
};

Routine<StepResult> open_chat(Actor& actor, std::string title) {
    const ChatEntry* chat = chat_called(actor, title == "first" ? "" : title);
    if (!chat)
        co_return std::unexpected("no such chat");
    // Copies the id into the row's name before the first co_await, so the chat entry isn't needed
    // while the window runs.
    const auto row = "conv-" + QString::fromStdString(chat->id);
    co_await actor.clear_the_way();
    if (!co_await actor.reveal_row("chats", row) || !co_await actor.click(row))
        co_return std::unexpected("no such chat");
    co_return {};
}

/// Forwards the user's newest message, or somebody else's if there is none.
Routine<StepResult> forward_newest(Actor& actor) {
    // find_newest also goes to the chat and ends a selection, which would keep the message from
    // having a menu.
    auto message = co_await find_newest(actor, is_mine);
    if (!message)
        message = co_await find_newest(actor, is_theirs);
    if (!message)
        co_return std::unexpected("no message");
    // The menu has no such entry for a message that can't be forwarded yet.
    if (!message->can_forward() || !co_await choose(actor, *message, "menu-forward"))
        actor.home().openPage(Home::Forward, message->id());
    co_return {};
}

Routine<StepResult> open(Actor& actor, std::string target) {
    // Without a chat there is nothing to show Info about, and the step counts as done.
    if (target == "info" && actor.home().chat().isEmpty())
        co_return {};
    // The targets down to "forward" aren't in the table of pages, so they must be handled before
    // the lookup, which would reject them.
    if (target == "poll") {
        co_await actor.clear_the_way();
        co_await actor.close_page();
        co_await actor.click_through({"attach", "attach-poll"});
        co_return {};
    }
    if (target == "add-members") {
        if (!find_element(actor.window(), "group-info") || !co_await actor.click("add-members"))
            co_return std::unexpected("no group Info");
        co_return {};
    }
    if (target == "forward")
        co_return co_await forward_newest(actor);
    // Compares only the names in the table. An unknown name and a page that doesn't open give the
    // same error.
    const auto* page = std::ranges::find(pages, target, &std::pair<std::string_view, Home::Page>::first);
    if (page == std::end(pages) || !co_await actor.open_page(page->second))
        co_return std::unexpected("open what?");
    co_return {};
}

/// Closes the full-size picture if one is open, otherwise the page over the chat.
Routine<StepResult> close(Actor& actor, std::string) {
    // Must be read before clear_the_way, which may close the picture. Read afterwards, it would be
    // false, and the page under the picture would be closed as well.
    const bool had_picture = actor.home().picture().isValid();
    co_await actor.clear_the_way();
    if (had_picture)
        co_return {};
    co_await actor.close_page();
    co_return {};
}

Routine<StepResult> add(Actor& actor, std::string link) {
    if (!co_await actor.open_page(Home::AddContact) ||
        !co_await actor.write("their-link", QString::fromStdString(link)))
        co_return std::unexpected("no Add Contact");
    // Sends the link as a user would. The step ends without waiting for what comes of it.
    actor.hand().press_key(Qt::Key_Return);
    co_return {};
}

/// Picks a person on the page for a new chat or for adding group members. An unknown name picks nobody.
Routine<StepResult> pick(Actor& actor, std::string name) {
    const QQuickItem* picker = find_element(actor.window(), "picker-page");
    if (!picker)
        co_return std::unexpected("no contact picker");
    const bool several = picker->property("several").toBool();
    const auto* picks = picker->property("picks").value<Picks*>();
    // The row is named after the account, not the name, so two people with the same name have
    // different rows. The first match is taken.
    if (const auto person = contact_called(actor, name)) {
        const auto row = "pick-" + QString::fromStdString(person->account);
        if (co_await actor.reveal_row("picker-page-list", row))
            co_await actor.click(row);
    }
    // Where several people can be picked, this asks only whether anybody is picked by now. Where
    // just one can be, an unknown name isn't an error.
    if (several && picks->accounts().isEmpty())
        co_return std::unexpected("nobody by that name");
    co_return {};
}

Routine<StepResult> finish_picking(Actor& actor, std::string) {
    if (!find_element(actor.window(), "picker-done"))
        co_return std::unexpected("no picker");
    co_await actor.click("picker-done");
    co_return {};
}

Routine<StepResult> type_in_switcher(Actor& actor, std::string text) {
    if (!actor.home().switcher() || !co_await actor.write("qs-input", QString::fromStdString(text)))
        co_return std::unexpected("no switcher");
    co_return {};
}

Routine<StepResult> move_in_switcher(Actor& actor, std::string argument) {
    auto* switcher = actor.home().switcher();
    if (!switcher)
        co_return std::unexpected("no switcher");
    // The selection wraps around at the end.
    const auto rows = std::max(switcher->rows()->rowCount(), 1);
    // Leaves out full rounds and keeps the sign: with 5 rows, 12 becomes 2 presses of Down and -7
    // becomes 2 presses of Up. An argument that isn't a number counts as 1.
    const auto steps = read_integer(argument).value_or(1) % rows;
    for (auto step = std::abs(steps); step > 0; --step)
        actor.hand().press_key(steps > 0 ? Qt::Key_Down : Qt::Key_Up);
    co_return {};
}

Routine<StepResult> open_in_switcher(Actor& actor, std::string) {
    if (!actor.home().switcher())
        co_return std::unexpected("no switcher");
    actor.hand().press_key(Qt::Key_Return);
    co_return {};
}

/// Opens the list of files sent to the group, from its Info page.
Routine<StepResult> show_group_files(Actor& actor, std::string) {
    if (!find_element(actor.window(), "group-info"))
        co_return std::unexpected("no group Info");
    // A group whose Info page has no such button isn't an error, and nothing is clicked.
    if (find_element(actor.window(), "group-files"))
        co_await actor.click("group-files");
    co_return {};
}

Routine<StepResult> scroll_settings_down(Actor& actor, std::string) {
    const auto* content = find_element(actor.window(), "settings-page-scroll");
    if (!content)
        co_return std::unexpected("no Settings");
    // Far more than the height of the page, so one scroll reaches the end whatever the page
    // contains. Negative distances lead down.
    constexpr qreal to_the_end = -1e7;
    actor.hand().scroll(middle_of(*content), to_the_end);
    co_return {};
}

} // namespace

std::span<const Step> page_steps() {
    static constexpr Step steps[] = {
        {"chat", open_chat},
        {"open", open},
        {"close", close},
        {"add", add},
        {"pick", pick},
        {"pick-done", finish_picking},
        {"files", show_group_files},
        {"switcher-type", type_in_switcher},
        {"switcher-move", move_in_switcher},
        {"switcher-open", open_in_switcher},
        {"settings-bottom", scroll_settings_down},
    };
    return steps;
}

} // namespace velmo
