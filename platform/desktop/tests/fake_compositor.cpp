#include "platform/desktop/tests/fake_compositor.h"

#include "core/verify.h"

#include <ext-idle-notify-v1.h>
#include <wayland-server.h>

namespace velmo {

namespace {

constexpr struct ext_idle_notifier_v1_interface notifier_requests{
    .destroy = [](wl_client*, wl_resource* notifier) { wl_resource_destroy(notifier); },
    .get_idle_notification = FakeCompositor::take_request,
};

template <const wl_interface& interface>
void bind(wl_client* client, void* compositor, unsigned, unsigned id) {
    auto* resource = wl_resource_create(client, &interface, 1, id);
    const bool is_notifier = &interface == &ext_idle_notifier_v1_interface;
    wl_resource_set_implementation(resource, is_notifier ? &notifier_requests : nullptr, compositor, nullptr);
}

} // namespace

void FakeCompositor::End::operator()(wl_display* display) const {
    wl_display_destroy_clients(display);
    wl_display_destroy(display);
}

FakeCompositor::FakeCompositor() : m_display(wl_display_create()) {
    ::setenv("XDG_RUNTIME_DIR", m_folder.path().c_str(), 1);
    VERIFY(wl_display_add_socket(m_display.get(), "wayland-test") == 0);
    ::setenv("WAYLAND_DISPLAY", "wayland-test", 1);
    wl_global_create(m_display.get(), &ext_idle_notifier_v1_interface, 1, this,
                     bind<ext_idle_notifier_v1_interface>);
    wl_global_create(m_display.get(), &wl_seat_interface, 1, this, bind<wl_seat_interface>);
    m_requests.emplace(wl_event_loop_get_fd(wl_display_get_event_loop(m_display.get())),
                       QSocketNotifier::Read);
    QObject::connect(&*m_requests, &QSocketNotifier::activated, &*m_requests, [this] { work(); });
}

FakeCompositor::~FakeCompositor() { ::unsetenv("WAYLAND_DISPLAY"); }

void FakeCompositor::work() {
    wl_event_loop_dispatch(wl_display_get_event_loop(m_display.get()), 0);
    wl_display_flush_clients(m_display.get());
}

void FakeCompositor::take_request(wl_client* client, wl_resource* notifier, unsigned id, unsigned time,
                                  wl_resource*) {
    auto& self = *static_cast<FakeCompositor*>(wl_resource_get_user_data(notifier));
    self.m_notification = wl_resource_create(client, &ext_idle_notification_v1_interface, 1, id);
    self.m_time = time;
}

void FakeCompositor::tell(bool idle) {
    (idle ? ext_idle_notification_v1_send_idled : ext_idle_notification_v1_send_resumed)(m_notification);
    wl_display_flush_clients(m_display.get());
}

} // namespace velmo
