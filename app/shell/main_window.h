#pragma once
#include "app/shell/attendance.h"
#include "app/shell/tray.h"
#include "app/shell/window_life.h"

#include <QQuickWindow>
#include <QTimer>

namespace velmo {

/// The main window together with its tray icon and the watch over whether the user is there.
class MainWindow : public QObject {
    Q_OBJECT

public:
    MainWindow(QQuickWindow& window, Shell& shell, Settings& settings, bool scripted);

    /// Shows the window to a user who wants to use velmo. Some desktops allow that only with an activation
    /// token.
    void come_forward(const QByteArray& activation_token);

    QQuickWindow& window() const { return *m_window; }
    Shell& shell() const { return *m_shell; }
    Tray& tray() { return m_tray; }
    WindowLife& life() { return m_life; }
    Attendance& attendance() { return m_attendance; }

private:
    void show_in_tray();
    void take_ringing();

    QQuickWindow* m_window;
    Shell* m_shell;
    bool m_scripted;
    Tray m_tray;
    WindowLife m_life;
    Attendance m_attendance;
    QTimer m_calling_for_attention;
};

} // namespace velmo
