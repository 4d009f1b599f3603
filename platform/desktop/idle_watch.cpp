#include "platform/desktop/idle_watch.h"

#include "platform/desktop/bus_call.h"

#include <algorithm>
#include <utility>

namespace velmo {

namespace {

constexpr auto gnome = "org.gnome.Mutter.IdleMonitor";
constexpr auto gnome_path = "/org/gnome/Mutter/IdleMonitor/Core";

} // namespace

IdleWatch::IdleWatch(std::chrono::milliseconds after, std::chrono::milliseconds interval)
    : m_after(after), m_interval(interval) {
    m_next.setTimerType(Qt::VeryCoarseTimer);
    m_next.setSingleShot(true);
    connect(&m_next, &QTimer::timeout, this, [this] { m_x11 ? ask_display() : ask_gnome(); });
    ask_gnome();
}

void IdleWatch::ask_gnome() {
    call_on_bus(this, QDBusMessage::createMethodCall(gnome, gnome_path, gnome, "GetIdletime"),
                [this](const QDBusPendingReply<qulonglong>& milliseconds) {
                    m_gnome = m_gnome || milliseconds.isValid();
                    if (!m_gnome)
                        return ask_display();
                    on(std::chrono::milliseconds(milliseconds.isValid() ? milliseconds.value() : 0));
                });
}

/// On Wayland, the X server only knows about input to its own windows.
void IdleWatch::ask_display() {
    if (qEnvironmentVariableIsSet("WAYLAND_DISPLAY")) {
        m_wayland = std::make_unique<WaylandIdle>(m_after);
        connect(m_wayland.get(), &WaylandIdle::changed, this, &IdleWatch::set);
        return;
    }
    if (!m_x11)
        m_x11 = X11Idle::connect();
    if (const auto time = m_x11 ? m_x11->time() : std::nullopt)
        on(*time);
    else
        set(false);
}

void IdleWatch::on(std::chrono::milliseconds unused) {
    set(unused >= m_after);
    m_next.start(std::max(m_interval, m_after - unused));
}

void IdleWatch::set(bool idle) {
    if (std::exchange(m_idle, idle) != idle)
        Q_EMIT changed(idle);
}

} // namespace velmo
