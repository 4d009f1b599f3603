#include "app/bench/inside.h"

#include "app/bench/account.h"
#include "app/bench/figures.h"
#include "app/chat/message_list.h"
#include "app/script/hand.h"
#include "app/start/program.h"
#include "app/ui/window.h"
#include "core/verify.h"

#include <QClipboard>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QProcess>
#include <fmt/format.h>

#include <functional>

namespace velmo::bench {
namespace {

/// The program's window, used by hand.
class Used {
public:
    explicit Used(QQuickWindow& window) : m_window(&window), m_hand(window) {
        QObject::connect(&window, &QQuickWindow::frameSwapped, &window, [this] { ++m_pictures; });
    }

    Hand& hand() { return m_hand; }
    QQuickItem& element(const QString& name) const {
        auto* found = find_element(*m_window, name);
        VERIFY(found);
        return *found;
    }
    MessageList& messages() const { return *qobject_cast<MessageList*>(&element("messages")); }
    QString last_message() const {
        const auto* row = messages().item_of(messages().last_visible());
        return row ? row->objectName() : QString();
    }
    QString typed() const { return m_window->activeFocusItem()->property("text").toString(); }

    /// Milliseconds until a picture is drawn after which that is true.
    double time(const std::function<void()>& act, const std::function<bool()>& seen = [] { return true; }) {
        QElapsedTimer clock;
        clock.start();
        act();
        for (int before = m_pictures; m_pictures == before || !seen();) {
            VERIFY(clock.elapsed() < 20'000);
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 100);
        }
        return double(clock.nsecsElapsed()) / 1e6;
    }
    /// Until nothing moves any more.
    void rest() const {
        QElapsedTimer clock;
        for (clock.start(); clock.elapsed() < 500;)
            QCoreApplication::processEvents(QEventLoop::AllEvents, 50);
    }

private:
    QQuickWindow* m_window;
    Hand m_hand;
    int m_pictures = 0;
};

QQuickWindow& shown_window() {
    while (true) {
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 100);
        for (auto* window : QGuiApplication::topLevelWindows())
            if (auto* view = qobject_cast<QQuickWindow*>(window);
                view && view->isVisible() && find_element(*view, "messages"))
                return *view;
    }
}

/// The rows of the list that can be seen.
void add_chats(const QQuickItem& parent, QStringList& names) {
    for (const auto* child : parent.childItems()) {
        if (child->isVisible() && child->objectName().startsWith("conv-"))
            names << child->objectName();
        add_chats(*child, names);
    }
}

void measure_opening(Used& window) {
    QStringList chats;
    add_chats(window.element("chats"), chats);
    VERIFY(chats.size() > 5);
    std::vector<double> times;
    for (int round = 0; round < 30; ++round) {
        const auto& row = window.element(chats[1 + round % 5]);
        const auto before = window.last_message();
        times.push_back(window.time([&] { window.hand().click(middle_of(row)); },
                                    [&] { return window.last_message() != before; }));
        window.rest();
    }
    print("opening a chat, half of the times", median(times), "ms");
    print("  95 of 100", percentile(times, 0.95), "ms");
}

void measure_scrolling(Used& window, bool is_offscreen) {
    std::vector<double> times;
    const auto place = middle_of(window.messages());
    for (int step = 0; step < 500; ++step)
        times.push_back(window.time([&] { window.hand().scroll(place, 60); }));
    print("frames while scrolling, half of them", median(times), "ms", "16 at most");
    print("  95 of 100", percentile(times, 0.95), "ms", is_offscreen ? "16 at most" : "");
}

void measure_typing(Used& window) {
    std::vector<double> times;
    for (int letter = 0; letter < 100; ++letter) {
        const auto length = window.typed().size();
        times.push_back(window.time([&] { window.hand().type("a"); },
                                    [&] { return window.typed().size() == length + 1; }));
    }
    print("key press to letter, half of the times", median(times), "ms");
    print("  95 of 100", percentile(times, 0.95), "ms");
    window.hand().press_key(Qt::Key_A, Qt::ControlModifier);
    window.hand().press_key(Qt::Key_Delete);
}

/// In the shared note of the open chat, with as much in it as it takes.
void measure_note(Used& window) {
    window.hand().click(middle_of(window.element("chat-notes")));
    window.rest();
    window.hand().click(middle_of(window.element("note-editor")));
    QString text;
    for (int line = 0; text.size() < 99'000; ++line)
        text += QString("Line %1 of a note that many people write together.\n").arg(line);
    QGuiApplication::clipboard()->setText(text);
    window.hand().press_key(Qt::Key_V, Qt::ControlModifier);
    window.rest();
    fmt::print("in a shared note of 100,000 characters:\n");
    measure_typing(window);
    window.hand().click(middle_of(window.element("chat-notes")));
}

} // namespace

void run_inside(const std::string& server, const std::string& platform) {
    fmt::print("\n{}\n", platform == "xcb" ? "On the virtual screen:" : "Offscreen:");
    std::fflush(stdout);
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedChannels);
    process.start("/proc/self/exe", {QString::fromStdString(server), QString::fromStdString(platform)});
    VERIFY(process.waitForFinished(-1) && process.exitCode() == 0);
}

int measure_inside(int count, char** arguments) {
    const std::string server = arguments[1], platform = arguments[2];
    ::setenv("QT_QPA_PLATFORM", platform.c_str(), 1);
    const QGuiApplication application(count, arguments);
    prepare_windows();
    const auto before = prefs::load(account_folder());
    {
        Program program({.server = server, .data_folder = account_folder()},
                        Instance::take(account_folder()));
        program.start();
        Used window(shown_window());
        window.rest();
        measure_scrolling(window, platform == "offscreen");
        measure_opening(window);
        measure_typing(window);
        measure_note(window);
    }
    // The next start shows the same chat again.
    prefs::save(before, account_folder()).value();
    return 0;
}

} // namespace velmo::bench
