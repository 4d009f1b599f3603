#pragma once
#include "app/chat/message_list.h"
#include "app/script/hand.h"
#include "core/verify.h"

#include <QCoreApplication>
#include <QElapsedTimer>

#include <chrono>
#include <functional>

namespace velmo::bench {

/// The program's window, operated like a user would.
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
    /// The length of the text in the field that has the keyboard focus.
    int typed_length() const { return m_window->activeFocusItem()->property("length").toInt(); }

    /// Milliseconds from the action until a picture has been drawn in which the condition holds.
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
    /// Waits until nothing moves any more.
    void rest() const {
        QElapsedTimer clock;
        for (clock.start(); clock.elapsed() < 500;) {
            QCoreApplication::processEvents(QEventLoop::AllEvents, 50);
            // The program's own event loop does this, too.
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        }
    }

private:
    QQuickWindow* m_window;
    Hand m_hand;
    int m_pictures = 0;
};

/// Waits until a window shows that element, by default a chat. Ignores the other window.
QQuickWindow& shown_window(const QString& element = "messages", const QQuickWindow* other = nullptr);

/// The names in the visible rows of the chat list.
QStringList shown_chats(const Used& window);

/// Measures typing into the field that has the keyboard focus.
void measure_typing(Used& window);

/// Performs the action and returns the longest time, in milliseconds, for which the window didn't respond
/// within the given period.
double longest_stop(std::chrono::seconds time, const std::function<void()>& act);

/// Scrolls through the open chat from its end, or through another list from its top.
void measure_scrolling(Used& window, bool is_offscreen, const QString& list = "messages");

} // namespace velmo::bench
