/*
 * Runs steps of the form name:argument one after another. Each call takes the first step off the
 * list, runs it and sets a timer that calls the function again with the rest, so the window can
 * handle events in between. Steps with unknown names do nothing.
 */
#include "app/start/timed_steps.h"

#include "core/print.h"

#include <QCoreApplication>
#include <QQuickWindow>
#include <QTimer>

#include <chrono>

namespace velmo {

namespace {

using namespace std::chrono_literals;

// "wait:50" gives 50 ms; a missing, negative or unreadable number gives 300 ms.
std::chrono::milliseconds wait_of(const std::string& argument) {
    bool is_number = false;
    const int count = QString::fromStdString(argument).toInt(&is_number);
    return is_number && count >= 0 ? std::chrono::milliseconds(count) : 300ms;
}

} // namespace

void run_timed_steps(QQuickWindow& window, std::vector<std::string> steps) {
    if (steps.empty())
        return;
    const auto step = std::move(steps.front());
    steps.erase(steps.begin());
    // Only the first colon splits, so a path may contain more. For "quit", npos is cut to 4 and
    // the argument starts at min(5, 4), the end, where substr doesn't throw.
    const auto mark = std::min(step.find(':'), step.size());
    const auto name = step.substr(0, mark);
    const auto argument = step.substr(std::min(mark + 1, step.size()));

    if (name == "quit")
        return QCoreApplication::quit();
    if (name == "snapshot" && !window.grabWindow().save(QString::fromStdString(argument), "PNG"))
        print(stderr, "step {}: can't write the picture\n", step);
    // With the window as context, the timer doesn't fire once the window is gone.
    QTimer::singleShot(name == "wait" ? wait_of(argument) : 0ms, &window,
                       [&window, rest = std::move(steps)] { run_timed_steps(window, rest); });
}

} // namespace velmo
