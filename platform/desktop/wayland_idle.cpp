#include "platform/desktop/wayland_idle.h"

#include <ext-idle-notify-v1.h>
#include <string_view>
#include <wayland-client.h>

namespace velmo {

namespace {

void tell(void* watch, bool idle) { Q_EMIT static_cast<WaylandIdle*>(watch)->changed(idle); }

constexpr ext_idle_notification_v1_listener notification_events{
    .idled = [](void* watch, ext_idle_notification_v1*) { tell(watch, true); },
    .resumed = [](void* watch, ext_idle_notification_v1*) { tell(watch, false); },
};

} // namespace

void WaylandIdle::Disconnect::operator()(wl_display* display) const { wl_display_disconnect(display); }

WaylandIdle::WaylandIdle(std::chrono::milliseconds after)
    : m_after(after), m_display(wl_display_connect(nullptr)) {
    if (!m_display)
        return;
    static constexpr wl_registry_listener registry_events{
        .global = take_global, .global_remove = [](void*, wl_registry*, unsigned) {}};
    wl_registry_add_listener(wl_display_get_registry(m_display.get()), &registry_events, this);
    wl_display_flush(m_display.get());
    m_arrivals.emplace(wl_display_get_fd(m_display.get()), QSocketNotifier::Read);
    connect(&*m_arrivals, &QSocketNotifier::activated, this, &WaylandIdle::take_events);
}

void WaylandIdle::take_global(void* self, wl_registry* registry, unsigned name, const char* interface,
                              unsigned) {
    auto& watch = *static_cast<WaylandIdle*>(self);
    const auto bind = [&](auto*& place, const wl_interface& wanted) {
        if (!place && interface == std::string_view(wanted.name))
            place = static_cast<std::remove_reference_t<decltype(place)>>(
                wl_registry_bind(registry, name, &wanted, 1));
    };
    const bool was_complete = watch.m_notifier && watch.m_seat;
    bind(watch.m_notifier, ext_idle_notifier_v1_interface);
    bind(watch.m_seat, wl_seat_interface);
    if (was_complete || !watch.m_notifier || !watch.m_seat)
        return;
    auto* notification = ext_idle_notifier_v1_get_idle_notification(
        watch.m_notifier, static_cast<unsigned>(watch.m_after.count()), watch.m_seat);
    ext_idle_notification_v1_add_listener(notification, &notification_events, self);
}

/// Doesn't block, because something has arrived.
void WaylandIdle::take_events() {
    if (wl_display_dispatch(m_display.get()) < 0)
        m_arrivals->setEnabled(false); // the compositor has gone
    else
        wl_display_flush(m_display.get());
}

} // namespace velmo
