/*
 * Controls the window as a whole from a script: its size, the width of the chat list, its colours,
 * pictures of it, the first run, and quitting. Each step stands on its own and gets what it needs
 * from its argument.
 */
#include "app/script/step.h"
#include "app/ui/theme.h"

#include <QCoreApplication>
#include <fmt/format.h>

namespace velmo {
namespace {

/// The text isn't escaped, so only plain words give valid JSON.
Routine<StepResult> mark(Actor&, std::string text) {
    // Doubled braces stand for single ones: "mark:begin" prints {"mark":"begin"}.
    print_line(fmt::format(R"({{"mark":"{}"}})", text));
    co_return {};
}

Routine<StepResult> quit(Actor&, std::string) {
    QCoreApplication::quit();
    co_return {};
}

Routine<StepResult> resize_window(Actor& actor, std::string argument) {
    const auto parts = split(argument, ',');
    if (!parts)
        co_return std::unexpected("window:W,H");
    const auto width = read_number(parts->first);
    const auto height = read_number(parts->second);
    // Names the part that can't be read; if neither can, it's "W".
    if (!width || !height)
        co_return std::unexpected(width ? "H" : "W");
    // toSize() rounds to whole numbers: "800.6,600" gives 801 by 600.
    actor.window().resize(QSizeF(*width, *height).toSize());
    co_return {};
}

/// Drags the edge between the chat list and the open chat.
Routine<StepResult> resize_sidebar(Actor& actor, std::string argument) {
    const auto width = read_number(argument);
    if (!width)
        co_return std::unexpected("sidebar:WIDTH");
    co_await actor.clear_the_way();
    if (!co_await actor.reveal("sidebar-edge"))
        co_return std::unexpected("no sidebar");
    // Looked up after reveal(), whose success is what allows using the pointer unchecked.
    const QPointF edge = middle_of(*find_element(actor.window(), "sidebar-edge"));
    // The width serves directly as the x coordinate of the target. With the edge at (250, 400),
    // "sidebar:300" drags it to (300, 400).
    actor.hand().drag(edge, {*width, edge.y()});
    co_return {};
}

Routine<StepResult> take_picture(Actor& actor, std::string path) {
    // Naming the format makes the picture a PNG whatever the file's extension is.
    if (!actor.window().grabWindow().save(QString::fromStdString(path), "PNG"))
        co_return std::unexpected("can't write the picture");
    co_return {};
}

/// Names a new account on the first-run page.
Routine<StepResult> onboard(Actor& actor, std::string name) {
    if (!actor.home().onboarding() || !co_await actor.write("name", QString::fromStdString(name)))
        co_return std::unexpected("not on the first run");
    co_await actor.click("continue");
    co_return {};
}

// Everything except "dark" chooses the light colours.
Routine<StepResult> choose_colours(Actor&, std::string colours) {
    theme().set_dark(colours == "dark");
    co_return {};
}

} // namespace

// Marking, quitting and taking pictures also work while locked; the rest needs an open account.
std::span<const Step> window_steps() {
    static constexpr Step steps[] = {
        {.name = "mark", .run = mark, .while_locked = true},
        {.name = "quit", .run = quit, .while_locked = true},
        {"window", resize_window},
        {"sidebar", resize_sidebar},
        {.name = "snapshot", .run = take_picture, .while_locked = true},
        {"onboard", onboard},
        {"appearance", choose_colours},
    };
    return steps;
}

} // namespace velmo
