/*
 * Lets a script use stickers and GIFs: the panel in a chat, the Stickers page, and the card that
 * shows a set. Sending and adding call the objects behind the window, while tabs, menus and the
 * card are clicked. Several steps need an earlier one: show_tab() needs the panel from
 * open_panel(), get_sets() the links from write_links(), and add_set() and close_set() the card
 * from open_set().
 */
#include "app/chat/chat_stickers.h"
#include "app/chat/chat_view.h"
#include "app/script/message_hand.h"
#include "app/script/step.h"
#include "app/stickers/set_card.h"
#include "app/stickers/sticker_work.h"

namespace velmo {
namespace {

// A filter for find_newest(). The file and the sticker are both optional, so they are checked in
// this order before the set is read. Stickers with an empty set are passed over, as open_set()
// needs one that belongs to a set.
bool is_sticker_of_a_set(const ChatItem& item) {
    return item.message->file && item.message->file->sticker && !item.message->file->sticker->set.empty();
}
bool is_gif(const ChatItem& item) { return item.message->file && item.message->file->mime == "image/gif"; }

Routine<StepResult> open_panel(Actor& actor, std::string) {
    // chat() is used only after go_to_chat() has succeeded. A panel that is already open isn't
    // clicked again, so repeating the step leaves it open.
    if (co_await go_to_chat(actor) && !actor.chat()->stickers()->is_panel_open())
        co_await actor.click("stickers-button");
    co_return {};
}

// "gifs" chooses the second tab, any other argument the first.
Routine<StepResult> show_tab(Actor& actor, std::string tab) {
    if (!find_element(actor.window(), "sticker-picker"))
        co_return std::unexpected("no picker");
    co_await actor.click(tab == "gifs" ? "sticker-tab-1" : "sticker-tab-0");
    co_return {};
}

/// Sends a sticker or GIF to the open chat, as a click in the panel does.
void send(const Actor& actor, const std::string& set, const std::string& sha) {
    // The callers don't look at the result of go_to_chat(), so the check for a chat has to be
    // here. Without a chat nothing is sent.
    if (actor.chat())
        actor.chat()->stickers()->send(QString::fromStdString(set), QString::fromStdString(sha));
}

/// Sends a sticker of the first set, chosen by its position there.
Routine<StepResult> send_sticker(Actor& actor, std::string argument) {
    const Messenger& messenger = actor.app().messenger();
    // A failed query is treated like an empty list.
    const auto sets = views::sticker_sets(messenger).value_or(std::vector<StickerSet>());
    if (sets.empty())
        co_return std::unexpected("no sets");
    const auto stickers = views::stickers_of(messenger, sets.front().id).value_or(std::vector<Sticker>());
    // Positions count from 0, and an argument that is missing or isn't a count means 0. With 5
    // stickers, 4 is the last and 5 is refused; in an empty set 0 is refused too.
    const auto place = read_count(argument).value_or(0);
    if (place >= stickers.size())
        co_return std::unexpected("no such sticker");
    // Comes after all the checks, so a step that fails hasn't left the current page.
    co_await go_to_chat(actor);
    send(actor, stickers[place].set, stickers[place].sha);
    co_return {};
}

Routine<StepResult> send_gif(Actor& actor, std::string) {
    const auto gifs = views::saved_gifs(actor.app().messenger()).value_or(std::vector<SavedGif>());
    if (gifs.empty())
        co_return std::unexpected("no GIFs");
    co_await go_to_chat(actor);
    // A GIF belongs to no set, so the set stays empty.
    send(actor, {}, gifs.front().sha);
    co_return {};
}

Routine<StepResult> save_gif(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_gif);
    if (!message)
        co_return std::unexpected("no GIF");
    // Uses the menu only for a GIF that isn't saved yet, so repeating the step doesn't choose the
    // entry again.
    if (!actor.chat()->stickers()->isSaved(ChatFile{message->message}))
        co_await choose(actor, *message, "menu-gif");
    co_return {};
}

// Needs neither a page nor a chat, as it calls the operation directly.
Routine<StepResult> add_gif(Actor& actor, std::string path) {
    operations::add_gif(actor.app().messenger(), full_path(path));
    co_return {};
}

/// Opens the Stickers page, or leaves it as it is when it's already open.
Routine<bool> go_to_stickers(Actor& actor) {
    // Checks the element as well as the page. Since an open page isn't opened again, links from
    // write_links() are still in the field when get_sets() runs.
    if (actor.home().page() == Home::Stickers && find_element(actor.window(), "stickers-page"))
        co_return true;
    co_return co_await actor.open_page(Home::Stickers);
}

Routine<StepResult> write_links(Actor& actor, std::string text) {
    if (!co_await go_to_stickers(actor) || !co_await actor.write("set-links", QString::fromStdString(text)))
        co_return std::unexpected("no Stickers screen");
    co_return {};
}

Routine<StepResult> get_sets(Actor& actor, std::string) {
    // The click gives the field the focus, which Return needs to get there.
    if (!co_await go_to_stickers(actor) || !co_await actor.click("set-links"))
        co_return std::unexpected("no Stickers screen");
    // Not a click on the button: it ignores clicks just after it has appeared.
    actor.hand().press_key(Qt::Key_Return);
    co_return {};
}

/// Makes a set from the given files, without the file dialog.
Routine<StepResult> make_set(Actor& actor, std::string paths) {
    if (!co_await go_to_stickers(actor))
        co_return std::unexpected("no Stickers screen");
    // Looked up only now, because the element needn't exist before the page is open.
    const auto* page = find_element(actor.window(), "stickers-page");
    page->property("work").value<StickerWork*>()->makeSet(files_of(paths));
    co_return {};
}

// Goes through the message's menu, as a user would. Both a missing message and a missing menu
// entry end as "no sticker".
Routine<StepResult> open_set(Actor& actor, std::string) {
    const auto message = co_await find_newest(actor, is_sticker_of_a_set);
    if (!message || !co_await choose(actor, *message, "menu-sticker-set"))
        co_return std::unexpected("no sticker");
    co_return {};
}

Routine<StepResult> add_set(Actor& actor, std::string) {
    if (!find_element(actor.window(), "set-card"))
        co_return std::unexpected("no set open");
    // The button is missing while the set hasn't arrived yet, and for the user's own sets.
    if (find_element(actor.window(), "card-add"))
        co_await actor.click("card-add");
    co_return {};
}

Routine<StepResult> close_set(Actor& actor, std::string) {
    if (!find_element(actor.window(), "set-card"))
        co_return std::unexpected("no set open");
    co_await actor.click("card-close");
    co_return {};
}

} // namespace

// All of these keep the defaults of Step: they rest afterwards, need an open account, and their
// arguments aren't secret.
std::span<const Step> sticker_steps() {
    static constexpr Step steps[] = {
        {"stickers", open_panel},        {"stickers-tab", show_tab},   {"sticker-send", send_sticker},
        {"gif-send", send_gif},          {"gif-save", save_gif},       {"gif-add", add_gif},
        {"stickers-links", write_links}, {"stickers-get", get_sets},   {"stickers-from", make_set},
        {"sticker-set", open_set},       {"sticker-set-add", add_set}, {"sticker-set-close", close_set},
    };
    return steps;
}

} // namespace velmo
