#pragma once
#include "app/chat/message_list.h"
#include "app/script/hand.h"
#include "core/verify.h"

#include <QCoreApplication>
#include <QElapsedTimer>

#include <chrono>
#include <functional>

namespace velmo::bench {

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
    bool shows(const QString& name) const { return find_element(*m_window, name) != nullptr; }
    QVariant property(const char* name) const { return m_window->property(name); }
    MessageList& messages() const { return *qobject_cast<MessageList*>(&element("messages")); }
    QString last_message() const {
        const auto* row = messages().item_of(messages().last_visible());
        return row ? row->objectName() : QString();
    }
    /// Of the text that has the keyboard.
    int typed_length() const { return m_window->activeFocusItem()->property("length").toInt(); }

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
        for (clock.start(); clock.elapsed() < 500;) {
            QCoreApplication::processEvents(QEventLoop::AllEvents, 50);
            // As the program's own loop does.
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
    }

private:
    QQuickWindow* m_window;
    Hand m_hand;
    int m_pictures = 0;
};

/// Waits until it shows that element: by default, a chat. Any window but the other one.
QQuickWindow& shown_window(const QString& element = "messages", const QQuickWindow* other = nullptr);

/// The names of the rows in the list of chats, as far as they can be seen.
QStringList shown_chats(const Used& window);

/// Letters into the text that has the keyboard.
void measure_typing(Used& window);

/// Does that, and gives the longest time for which the window didn't answer until this time was over, in
/// milliseconds.
double longest_stop(std::chrono::seconds time, const std::function<void()>& act);

/// Through the open chat from its end, or through another list: down, then.
void measure_scrolling(Used& window, bool is_offscreen, const QString& list = "messages");

} // namespace velmo::bench
