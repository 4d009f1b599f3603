/*
 * Steps about people and the user's own account: requests, invitations, contacts, status and
 * links. Accepting and joining call the messenger directly, while muting, deleting, renaming and
 * the status go through the same menus that a user would click. Contacts are looked up by the
 * beginning of their name, and their account then gives the name of the row or menu to click. The
 * two printing steps write one line of JSON each.
 */
#include "app/script/step.h"
#include "messenger/contacts.h"
#include "messenger/groups.h"
#include "messenger/own_account.h"

#include <fmt/format.h>

#include <algorithm>

namespace velmo {

// Goes through the active contacts and returns a copy of the first whose name begins with this
// text. If the contacts can't be read, the list counts as empty, so the caller sees the same
// result as for an unknown name.
std::optional<Person> contact_called(const Actor& actor, std::string_view name) {
    const auto contacts = views::contacts_in_state(actor.app().messenger(), ContactState::Active);
    for (const Person& person : contacts.value_or(std::vector<Person>())) {
        if (begins_with(person.display_name, name))
            return person;
    }
    return {};
}

namespace {

Routine<StepResult> accept(Actor& actor, std::string) {
    const auto& requests = actor.app().requests();
    if (requests.empty())
        co_return std::unexpected("no requests");
    // A failure goes to report_failure and not into the result, so the step itself counts as done.
    // The same holds for join.
    report_failure(actor, "accept",
                   operations::accept_request(actor.app().messenger(), requests.front().account));
    co_return {};
}

/// Accepts the newest invitation to a group.
Routine<StepResult> join(Actor& actor, std::string) {
    const auto& invites = actor.app().invites();
    if (invites.empty())
        co_return std::unexpected("no invites");
    report_failure(actor, "join", operations::join_group(actor.app().messenger(), invites.front().id));
    co_return {};
}

/// Mutes or unmutes the open chat through its menu in the chat list.
Routine<StepResult> mute(Actor& actor, std::string argument) {
    const auto chat = actor.home().chat();
    const ChatEntry* entry = actor.app().chat(chat.toStdString());
    if (!entry)
        co_return std::unexpected("no chat");
    // The menu entry is clicked only if the state has to change. Every argument except "on" means
    // unmute: for a muted chat, "off" compares true with false and goes on to the click.
    if (entry->muted == (argument == "on"))
        co_return {};
    co_await actor.clear_the_way();
    const auto row = "conv-" + chat;
    if (!co_await actor.reveal_row("chats", row) || !co_await actor.click(row, Qt::RightButton))
        co_return std::unexpected("no chat");
    co_await actor.click("mute");
    co_return {};
}

Routine<StepResult> choose_status(Actor& actor, std::string state) {
    // These states have a further menu of times, from which the first entry is taken. So "dnd"
    // clicks "my-status", "status-dnd" and "status-dnd-0", while every other argument clicks
    // "my-status" and "status-online".
    const bool has_times = state == "idle" || state == "dnd" || state == "invisible";
    const auto entry = "status-" + (has_times ? QString::fromStdString(state) : "online");
    co_await actor.clear_the_way();
    QStringList clicks{"my-status", entry};
    if (has_times)
        clicks += entry + "-0";
    co_await actor.click_through(clicks);
    co_return {};
}

/// Deletes through the menu of the direct chat with the contact, or through the contact list if there is no
/// such chat.
Routine<StepResult> delete_contact(Actor& actor, std::string name) {
    const auto person = contact_called(actor, name);
    if (!person)
        co_return std::unexpected("nobody by that name");
    const auto& chats = actor.app().chats();
    // Only a direct chat will do, since the menu must belong to this one person. Groups with the
    // contact are passed over.
    const auto chat = std::ranges::find_if(chats, [&](const ChatEntry& chat) {
        return chat.kind == ChatKind::Direct && chat.peer == person->account;
    });
    if (chat != chats.end()) {
        // The row's name is built before the first co_await, after which the list of chats may
        // have changed and the iterator may no longer be valid.
        const auto row = "conv-" + QString::fromStdString(chat->id);
        co_await actor.clear_the_way();
        co_await actor.reveal_row("chats", row);
        co_await actor.click(row, Qt::RightButton);
        co_await actor.click_through({"delete-contact", "dialog-confirm"});
        co_return {};
    }
    const auto menu = "contact-menu-" + QString::fromStdString(person->account);
    co_await actor.open_page(Home::Contacts);
    co_await actor.reveal_row("contacts-page-list", menu);
    co_await actor.click_through({menu, "delete", "dialog-confirm"});
    co_return {};
}

/// Types a new name for a contact without saving it.
Routine<StepResult> rename(Actor& actor, std::string argument) {
    const auto parts = split(argument, '|');
    if (!parts)
        co_return std::unexpected("contacts-rename:WHO|NAME");
    // The page isn't opened here, so the script has to do that first.
    if (actor.home().page() != Home::Contacts)
        co_return std::unexpected("no contacts screen");
    // Keeps the list in a variable, because the iterator found below points into it until the new
    // name is written.
    const auto contacts = views::contacts_in_state(actor.app().messenger(), ContactState::Active)
                              .value_or(std::vector<Person>());
    // Compares exactly, including upper and lower case. For "Ann|Beth", the first contact whose
    // name starts with "Ann" gets "Beth" in its name field.
    const auto person = std::ranges::find_if(
        contacts, [&](const Person& person) { return person.display_name.starts_with(parts->first); });
    if (person == contacts.end())
        co_return std::unexpected("no such contact");
    const auto menu = "contact-menu-" + QString::fromStdString(person->account);
    co_await actor.clear_the_way();
    co_await actor.reveal_row("contacts-page-list", menu);
    co_await actor.click_through({menu, "rename"});
    co_await actor.write("rename-input", QString::fromStdString(parts->second));
    co_return {};
}

Routine<StepResult> save_name(Actor& actor, std::string) {
    if (actor.home().page() != Home::Contacts)
        co_return std::unexpected("no contacts screen");
    // Without a rename in progress there is no such button, and the step does nothing.
    if (find_element(actor.window(), "rename-save"))
        co_await actor.click("rename-save");
    co_return {};
}

/// Prints the user's account, contact link and name. The name isn't escaped, so only plain names give valid
/// JSON.
Routine<StepResult> print_link(Actor& actor, std::string) {
    const Messenger& messenger = actor.app().messenger();
    auto name = views::my_name(messenger);
    // A double quote would end the JSON string early, so `A "B" C` is printed as `A 'B' C`.
    std::ranges::replace(name, '"', '\'');
    print_line(fmt::format(R"({{"account":"{}","link":"{}","name":"{}"}})", messenger.account(),
                           views::own_contact_link(messenger).value_or(""), name));
    co_return {};
}

/// Prints the link in the QR code on the Add Contact page.
Routine<StepResult> print_pass(Actor& actor, std::string) {
    const auto* code = find_element(actor.window(), "qr-code");
    if (!code)
        co_return std::unexpected("no Add Contact");
    // Reads the text that the code was made from, so no picture has to be decoded.
    const auto link = code->property("text").toString().toStdString();
    if (link.empty())
        co_return std::unexpected("no code");
    print_line(fmt::format(R"({{"pass":"{}"}})", link));
    co_return {};
}

} // namespace

std::span<const Step> people_steps() {
    static constexpr Step steps[] = {
        {"accept", accept},
        {"mute", mute},
        {"status", choose_status},
        {"delete-contact", delete_contact},
        {"contacts-rename", rename},
        {"contacts-rename-save", save_name},
        {"print-link", print_link},
        {"print-pass", print_pass},
        {"join", join},
    };
    return steps;
}

} // namespace velmo
