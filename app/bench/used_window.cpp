/*
 * Finds the program's window and measures how it reacts to input. Typing and scrolling go through
 * Used, which processes events until a new picture shows the effect, while longest_stop watches
 * how regularly a timer fires. This works in the thread of the window, whose events are processed
 * here.
 */
#include "app/bench/used_window.h"

#include "app/bench/figures.h"

#include <QGuiApplication>
#include <QTimer>

namespace velmo::bench {
namespace {

void add_chats(const QQuickItem& parent, QStringList& names) {
    for (const auto* child : parent.childItems()) {
        if (child->isVisible() && child->objectName().startsWith("conv-"))
            names << child->objectName();
        add_chats(*child, names);
    }
}

} // namespace

// Has no time limit: it processes events until a suitable window appears.
QQuickWindow& shown_window(const QString& element, const QQuickWindow* other) {
    while (true) {
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 100);
        for (auto* window : QGuiApplication::topLevelWindows())
            if (auto* view = qobject_cast<QQuickWindow*>(window);
                view && view != other && view->isVisible() && find_element(*view, element))
                return *view;
    }
}

QStringList shown_chats(const Used& window) {
    QStringList names;
    add_chats(window.element("chats"), names);
    return names;
}

void measure_typing(Used& window) {
    std::vector<double> times;
    for (int letter = 0; letter < 100; ++letter) {
        // Compares with the length before the key press, so the field needn't be empty.
        const int length = window.typed_length();
        times.push_back(window.time([&] { window.hand().type("a"); },
                                    [&] { return window.typed_length() == length + 1; }));
    }
    print("key press to letter, half of the times", median(times), "ms");
    print("  95 of 100", percentile(times, 0.95), "ms");
}

void measure_scrolling(Used& window, bool is_offscreen, const QString& list) {
    const auto place = middle_of(window.element(list));
    const bool is_chat = list == "messages";
    // A chat opens at its end and is scrolled back, other lists go forward from their top, hence
    // the different signs.
    const qreal step_size = is_chat ? 60 : -60;
    const int steps = is_chat ? 500 : 250;
    std::vector<double> times;
    times.reserve(steps);
    for (int step = 0; step < steps; ++step)
        times.push_back(window.time([&] { window.hand().scroll(place, step_size); }));
    print("frames while scrolling, half of them", median(times), "ms", "16 at most");
    print("  95 of 100", percentile(times, 0.95), "ms", is_offscreen ? "16 at most" : "");
}

double longest_stop(std::chrono::seconds time, const std::function<void()>& act) {
    QElapsedTimer since_last;
    double longest = 0;
    QTimer timer;
    // A timer of 0 ms fires whenever the event loop gets to it, so the gap between two timeouts is
    // the time in which the window couldn't respond.
    QObject::connect(&timer, &QTimer::timeout, [&] {
        longest = std::max(longest, double(since_last.nsecsElapsed()) / 1e6), since_last.start();
    });
    timer.start(0);
    since_last.start();
    act();
    // The copy keeps the start from before the action, so a click that takes 3 of 20 seconds
    // leaves 17 for watching.
    for (QElapsedTimer clock = since_last; std::chrono::milliseconds(clock.elapsed()) < time;)
        QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
    return longest;
}

} // namespace velmo::bench
