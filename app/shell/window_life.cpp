/*
 * Moves the window between shown, minimised and hidden in the tray, driven by calls, tray changes
 * and window events that share a few flags. m_hidden marks a window put away in the tray, and
 * m_waits_for_tray a background start that still lacks the tray's answer. begin() acts only once,
 * and not at all after come_forward() or come_back(), which count as a start too.
 */
#include "app/shell/window_life.h"

#include "app/model/report.h"
#include "app/shell/window_place.h"

#include <QCoreApplication>
#include <QEvent>

namespace velmo {

WindowLife::WindowLife(QWindow& window, Tray& tray, const Settings& settings, bool scripted)
    : m_window(&window), m_tray(&tray), m_settings(&settings), m_scripted(scripted) {
    window.installEventFilter(this);
    qApp->installEventFilter(this);
    connect(&tray, &Tray::thereChanged, this, &WindowLife::take_tray);
}

void WindowLife::begin(bool background) {
    if (std::exchange(m_begun, true))
        return;
    if (background && !m_scripted)
        begin_in_background();
    else
        m_window->setVisible(true); // show() would undo a maximised state
}

/// Starts hidden in the tray, or minimised if there is none.
void WindowLife::begin_in_background() {
    m_waits_for_tray = !m_tray->there();
    if (m_waits_for_tray)
        return;
    m_hidden = true;
    // With a tray this changes nothing more; without one it turns the hidden start into a
    // minimised one.
    take_tray();
}

void WindowLife::take_tray() {
    const bool has_tray = m_tray->there() == true;
    // The first answer settles a waiting start: with a tray the window just stays unshown, without
    // one the next step minimises it.
    if (std::exchange(m_waits_for_tray, false))
        m_hidden = true;
    if (m_hidden && !has_tray) {
        m_hidden = false;
        m_misses_tray = true;
        m_window->setWindowStates(m_window->windowStates() | Qt::WindowMinimized);
        m_window->setVisible(true);
    } else if (has_tray && std::exchange(m_misses_tray, false)) {
        m_hidden = true;
        m_window->setVisible(false);
    }
}

void WindowLife::come_forward(const QByteArray& activation_token) {
    m_begun = true;
    // Clearing m_misses_tray keeps a tray that appears later from hiding the window again.
    m_waits_for_tray = m_misses_tray = false;
    const bool was_hidden = std::exchange(m_hidden, false);
    if (!m_scripted)
        bring_forward(*m_window, activation_token);
    else if (was_hidden)
        report({{"window", "shown"}});
}

void WindowLife::come_back() {
    m_begun = true;
    m_waits_for_tray = m_misses_tray = false;
    if (!std::exchange(m_hidden, false))
        return;
    if (m_scripted) {
        report({{"window", "shown"}});
        return;
    }
    // The window may have been minimised when it was hidden, even if Qt thinks otherwise by now. Window
    // managers forget that only when the window is destroyed.
    m_window->destroy();
    m_window->setWindowStates(m_window->windowStates() & ~Qt::WindowMinimized);
    // Qt reads this property while it shows the window. It is reset right afterwards, so that a
    // later show can take the focus.
    m_window->setProperty("_q_showWithoutActivating", true);
    m_window->setVisible(true);
    m_window->setProperty("_q_showWithoutActivating", false);
}

bool WindowLife::hides_on_close() const {
    // A tray that hasn't answered yet counts as none, because an empty optional doesn't equal
    // true.
    return !m_settings->prefs().quit_on_close && m_tray->there() == true;
}

bool WindowLife::close() {
    if (!hides_on_close())
        return true;
    m_hidden = true;
    if (m_scripted)
        report({{"window", "hidden"}});
    else
        m_window->setVisible(false);
    Q_EMIT hidden();
    return false;
}

bool WindowLife::eventFilter(QObject* receiver, QEvent* event) {
    // Qt closes every window before it quits, and must not be stopped then.
    if (receiver == qApp && event->type() == QEvent::Quit)
        m_quitting = true;
    // With the focus, the window is in use, so a tray that appears later must not hide it.
    if (receiver == m_window && event->type() == QEvent::FocusIn)
        m_misses_tray = false;
    // The application's filter also sees events for other objects, so the receiver has to be
    // checked.
    if (receiver != m_window || event->type() != QEvent::Close || m_quitting)
        return false;
    if (m_scripted || close()) {
        // Queued, so that this close event is finished before the program starts to quit.
        QMetaObject::invokeMethod(qApp, &QCoreApplication::quit, Qt::QueuedConnection);
        return false;
    }
    // Ignoring the event refuses the close, and returning true keeps it from the window's own
    // handler.
    event->ignore();
    return true;
}

} // namespace velmo
