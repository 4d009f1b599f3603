#include "app/chat/chat_view.h"
#include "app/chat/selection.h"
#include "app/home/forwarding.h"
#include "app/script/message_hand.h"
#include "app/script/step.h"

#include <algorithm>

namespace velmo {
namespace {

bool is_asking(const Actor& actor) { return actor.home().page() == Home::Forward; }

Routine<StepResult> write_in(Actor& actor, QString field, std::string text) {
    if (!is_asking(actor) || !co_await actor.write(std::move(field), QString::fromStdString(text)))
        co_return std::unexpected("no forward picker");
    co_return {};
}
Forwarding* forwarding(const Actor& actor) {
    return find_element(actor.window(), "forward-page")->property("forwarding").value<Forwarding*>();
}

/// With only a few chats there is no search field, so the query is set directly.
Routine<StepResult> search(Actor& actor, std::string text) {
    if (is_asking(actor) && !find_element(actor.window(), "fw-search")) {
        forwarding(actor)->set_query(QString::fromStdString(text));
        co_return {};
    }
    co_return co_await write_in(actor, "fw-search", std::move(text));
}
Routine<StepResult> comment(Actor& actor, std::string text) {
    return write_in(actor, "fw-comment", std::move(text));
}

/// Chooses a chat. One that is already chosen stays chosen.
Routine<StepResult> pick(Actor& actor, std::string title) {
    if (!is_asking(actor))
        co_return std::unexpected("no forward picker");
    auto* picker = forwarding(actor);
    const auto& targets = picker->all_targets();
    const auto target = std::ranges::find_if(
        targets, [&](const ForwardTarget& target) { return begins_with(target.title.toStdString(), title); });
    if (target == targets.end())
        co_return std::unexpected("no chat " + title);
    const auto chat = target->chat;
    if (picker->is_chosen(chat))
        co_return {};
    if (co_await actor.reveal_row("forward-list", "fw-" + chat))
        co_await actor.click("fw-" + chat);
    else // The search hides this chat.
        picker->toggle(chat);
    co_return {};
}

Routine<StepResult> send(Actor& actor, std::string) {
    if (!is_asking(actor))
        co_return std::unexpected("no forward picker");
    co_await actor.click("fw-send");
    co_return {};
}

Routine<StepResult> forward_selected(Actor& actor, std::string) {
    if (actor.chat() && actor.chat()->selection()->can_forward())
        co_await actor.click("sel-forward");
    co_return {};
}

} // namespace

std::span<const Step> forwarding_steps() {
    static constexpr Step steps[] = {
        {"fw-search", search},
        {"fw-comment", comment},
        {"fw-pick", pick},
        {"fw-send", send},
        {"forward-selected", forward_selected},
    };
    return steps;
}

} // namespace velmo
