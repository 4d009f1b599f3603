#pragma once
#include "platform/desktop/wayland_idle.h"
#include "platform/desktop/x11_idle.h"

#include <QObject>
#include <QTimer>

#include <chrono>
#include <memory>

namespace velmo {

/// Tells when nobody has used keyboard or pointer for that long, and when somebody does again. Where the
/// desktop doesn't tell, nobody is ever idle.
class IdleWatch : public QObject {
    Q_OBJECT

public:
    /// Desktops that must be asked are asked once in that interval, but never before anybody can be idle.
    explicit IdleWatch(std::chrono::milliseconds after,
                       std::chrono::milliseconds interval = std::chrono::seconds(20));

    bool idle() const { return m_idle; }

Q_SIGNALS:
    void changed(bool idle);

private:
    void ask_gnome();
    void ask_display();
    void take(std::chrono::milliseconds unused);
    void set(bool idle);

    const std::chrono::milliseconds m_after;
    const std::chrono::milliseconds m_interval;
    QTimer m_next;
    bool m_gnome = false; ///< the desktop is GNOME, which has a way of its own
    std::unique_ptr<WaylandIdle> m_wayland;
    std::unique_ptr<X11Idle> m_x11;
    bool m_idle = false;
};

} // namespace velmo
