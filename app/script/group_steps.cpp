#include "app/model/window_thread.h"
#include "app/script/step.h"
#include "core/print.h"

#include <ranges>

namespace velmo {
namespace {

/// Creates a group with the contacts whose names begin like this: "Club:Ben,Cleo".
Routine<StepResult> make_group(Actor& actor, std::string argument) {
    const auto [title, names] = split(argument, ':').value_or(std::pair(argument, std::string()));
    if (!co_await actor.open_page(Home::NewGroup) ||
        !co_await actor.write("group-name", QString::fromStdString(title)))
        co_return std::unexpected("no New Group");
    QStringList chosen;
    for (const auto part : names | std::views::split(',')) {
        const std::string_view name(part.begin(), part.end());
        const auto person = name.empty() ? std::nullopt : contact_called(actor, name);
        const auto row = "member-" + QString::fromStdString(person ? person->account : "");
        if (!person || chosen.contains(row))
            continue;
        chosen += row;
        if (co_await actor.reveal_row("new-group-page-list", row))
            co_await actor.click(row);
    }
    co_await actor.click("group-create");
    co_return {};
}

/// Uses the chat's info page if that offers the time, or else sets the timer directly.
Routine<StepResult> set_timer(Actor& actor, std::string argument) {
    const ChatEntry* chat = actor.app().chat(actor.home().chat().toStdString());
    if (!chat)
        co_return std::unexpected("no chat");
    const auto seconds = read_integer(argument);
    if (!seconds)
        co_return std::unexpected("timer:SECONDS");
    constexpr std::int64_t offered[] = {0, 3600, 86400, 604800};
    const auto place = std::ranges::find(offered, *seconds) - std::begin(offered);
    if (chat->kind != ChatKind::Direct && place < std::ssize(offered)) {
        const QString names = chat->kind == ChatKind::Group ? "group-timer" : "secret-timer";
        if (co_await actor.open_page(Home::Info) &&
            co_await actor.click(QString("%1-%2").arg(names).arg(place)))
            co_await actor.close_page();
        co_return {};
    }
    report_failure(actor, "timer", operations::set_timer(actor.app().messenger(), chat->id, *seconds));
    co_return {};
}

} // namespace

std::span<const Step> group_steps() {
    static constexpr Step steps[] = {
        {"new-group", make_group},
        {"timer", set_timer},
    };
    return steps;
}

} // namespace velmo
