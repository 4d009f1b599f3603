/*
 * Measures scrolling, opening chats and typing from within the process that draws the window. One
 * half starts this program again with a section name, the server and a Qt platform; the other half
 * is what that child runs: it opens the benchmark account and drives its window with simulated
 * input.
 */
#include "app/bench/bench_account.h"
#include "app/bench/figures.h"
#include "app/bench/running.h"
#include "app/bench/used_window.h"
#include "app/bench/window_sections.h"
#include "app/start/program.h"
#include "app/ui/window.h"

#include <QGuiApplication>
#include <fmt/format.h>

namespace velmo::bench {
namespace {

// The time ends when the last message differs from the one before the click. The chat must
// therefore not be the open one, or the condition would have nothing to wait for. What is still to
// be drawn afterwards is left out of the time.
double time_of_opening(Used& window, const QString& chat) {
    const auto& row = window.element(chat);
    const auto before = window.last_message();
    const double time = window.time([&] { window.hand().click(middle_of(row)); },
                                    [&] { return window.last_message() != before; });
    window.rest();
    return time;
}

/// Opens direct chats and, in between, a group of fifty with polls and read receipts.
void measure_opening(Used& window) {
    QStringList chats = shown_chats(window);
    const auto groups = chats.filter("conv-g:");
    chats.removeIf([&](const QString& chat) { return groups.contains(chat); });
    // The rounds use the indices 1 to 5, which takes at least six direct chats.
    VERIFY(chats.size() > 5);
    std::vector<double> times, group_times;
    for (int round = 0; round < 30; ++round) {
        // Round 0 opens chat 1, round 4 opens chat 5 and round 5 starts over at chat 1, so two
        // rounds in a row never pick the same direct chat.
        times.push_back(time_of_opening(window, chats[1 + round % 5]));
        for (const QString& group : groups)
            group_times.push_back(time_of_opening(window, group));
    }
    print("opening a chat, half of the times", median(times), "ms");
    print("  95 of 100", percentile(times, 0.95), "ms");
    if (group_times.empty()) // the account was created before it had a group
        return;
    print("opening a group of 50, half of the times", median(group_times), "ms");
    print("  95 of 100", percentile(group_times, 0.95), "ms");
}

} // namespace

void run_inside(const std::string& server, const std::string& platform) {
    fmt::print("\n{}\n", platform == "xcb" ? "On the virtual screen:" : "Offscreen:");
    // Flushed before the child starts, so that the heading comes before its figures.
    std::fflush(stdout);
    run_again({"inside", QString::fromStdString(server), QString::fromStdString(platform)});
}

int measure_inside(int count, char** arguments) {
    const std::string server = arguments[2], platform = arguments[3];
    ::setenv("QT_QPA_PLATFORM", platform.c_str(), 1);
    // Qt picks its platform from the environment while this is constructed, so the variable has to
    // be set before.
    const QGuiApplication application(count, arguments);
    prepare_windows();
    const auto before = prefs::load(account_folder());
    {
        // The block ends the window helper and the program before the settings are written back
        // below.
        Program program({.server = server, .data_folder = account_folder()},
                        Instance::acquire(account_folder()));
        program.start();
        Used window(shown_window());
        window.rest();
        measure_scrolling(window, platform == "offscreen");
        measure_opening(window);
        measure_typing(window);
        // Selects and deletes the typed text before the program closes.
        window.hand().press_key(Qt::Key_A, Qt::ControlModifier);
        window.hand().press_key(Qt::Key_Delete);
    }
    // Restores the settings, so that the next start shows the same chat again.
    prefs::save(before, account_folder()).value();
    return 0;
}

} // namespace velmo::bench
