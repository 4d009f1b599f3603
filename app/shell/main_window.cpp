#include "app/shell/main_window.h"

#include <QCoreApplication>
#include <QQmlEngine>

namespace velmo {
namespace {

constexpr std::chrono::milliseconds attention{1000};

} // namespace

MainWindow::MainWindow(QQuickWindow& window, Shell& shell, Settings& settings, bool scripted)
    : m_window(&window), m_shell(&shell), m_scripted(scripted), m_tray(*qmlEngine(&window), scripted),
      m_life(window, m_tray, settings, scripted), m_attendance(shell, scripted) {
    connect(&shell, &Shell::wanted, this, &MainWindow::come_forward);
    connect(&shell, &Shell::stateChanged, this, &MainWindow::show_in_tray);
    connect(&shell, &Shell::ringingChanged, this, &MainWindow::take_ringing);
    connect(&shell, &Shell::viewChanged, this, &MainWindow::take_ringing);
    // An alert can't be withdrawn, so a short one is repeated as long as needed.
    m_calling_for_attention.setInterval(attention);
    connect(&m_calling_for_attention, &QTimer::timeout, this,
            [this] { m_window->alert(static_cast<int>(attention.count())); });
    connect(&m_attendance, &Attendance::greeting, this, [this] { come_forward({}); });
    connect(&m_life, &WindowLife::hidden, this, [this] { m_attendance.on(AutoLock::Event::Hidden); });

    connect(&m_tray, &Tray::thereChanged, this, [this] { m_shell->pc().set_tray(m_tray.there() == true); });
    m_shell->pc().set_tray(m_tray.there() == true);
    connect(&m_tray, &Tray::openWanted, this, [this] { come_forward({}); });
    connect(&m_tray, &Tray::doNotDisturbToggled, &shell, &Shell::toggle_do_not_disturb);
    connect(&m_tray, &Tray::lockWanted, &shell, &Shell::lock);
    connect(&m_tray, &Tray::quitWanted, qApp, &QCoreApplication::quit);
    show_in_tray();
}

void MainWindow::come_forward(const QByteArray& activation_token) {
    // Without a script, the lock screen notices by itself that the user is there.
    if (m_scripted && m_shell->lock_screen())
        m_shell->lock_screen()->askForFingerprint();
    m_life.come_forward(activation_token);
}

/// Makes a user who is looking elsewhere notice an incoming call.
void MainWindow::take_ringing() {
    if (!m_shell->rings()) {
        m_calling_for_attention.stop();
        return;
    }
    m_life.come_back();
    if (m_scripted || m_calling_for_attention.isActive())
        return;
    m_window->alert(static_cast<int>(attention.count()));
    m_calling_for_attention.start();
}

void MainWindow::show_in_tray() {
    Tray::State state{.pin = m_shell->locks().has_pin(), .locked = m_shell->lock_screen() != nullptr};
    if (const auto* home = m_shell->main_home()) {
        // Unlike the window's title, the tray also counts secret chats.
        for (const ChatEntry& chat : home->app()->chats())
            state.unread += chat.muted ? 0 : home->app()->unread_in(chat);
        state.do_not_disturb = home->app()->my_status().state == StatusState::Dnd;
    }
    m_tray.show(state);
}

} // namespace velmo
