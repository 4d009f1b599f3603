#pragma once
#include "platform/desktop/wayland_idle.h"
#include "platform/desktop/x11_idle.h"

#include <QObject>
#include <QTimer>

#include <chrono>
#include <memory>

namespace velmo {

/// Reports when keyboard and pointer haven't been used for a given time, and when they are used again. If the
/// desktop doesn't tell, the user is never idle.
class IdleWatch : public QObject {
    Q_OBJECT

public:
    /// Desktops that must be polled are asked at this interval, but never before anybody could be idle.
    explicit IdleWatch(std::chrono::milliseconds after,
                       std::chrono::milliseconds interval = std::chrono::seconds(20));

    bool idle() const { return m_idle; }

Q_SIGNALS:
    void changed(bool idle);

private:
    void ask_gnome();
    void ask_display();
    void on(std::chrono::milliseconds unused);
    void set(bool idle);

    const std::chrono::milliseconds m_after;
    const std::chrono::milliseconds m_interval;
    QTimer m_next;
    bool m_gnome = false; ///< GNOME has its own interface for this
    std::unique_ptr<WaylandIdle> m_wayland;
    std::unique_ptr<X11Idle> m_x11;
    bool m_idle = false;
};

} // namespace velmo
