#pragma once
#include <QObject>
#include <QSocketNotifier>

#include <chrono>
#include <memory>
#include <optional>

struct ext_idle_notifier_v1;
struct wl_display;
struct wl_registry;
struct wl_seat;

namespace velmo {

/// Wayland's notification that keyboard and pointer haven't been used for a given time, which not all
/// desktops support. Uses its own connection, since the one for the windows belongs to Qt.
class WaylandIdle : public QObject {
    Q_OBJECT

public:
    explicit WaylandIdle(std::chrono::milliseconds after);

Q_SIGNALS:
    void changed(bool idle);

private:
    static void take_global(void* self, wl_registry* registry, unsigned name, const char* interface,
                            unsigned version);
    void take_events();

    struct Disconnect {
        void operator()(wl_display* display) const;
    };
    std::chrono::milliseconds m_after;
    std::unique_ptr<wl_display, Disconnect> m_display;
    std::optional<QSocketNotifier> m_arrivals;
    // Destroyed along with the connection.
    ext_idle_notifier_v1* m_notifier = nullptr;
    wl_seat* m_seat = nullptr;
};

} // namespace velmo
