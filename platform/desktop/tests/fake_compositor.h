#pragma once
#include "platform/tests/temporary_folder.h"

#include <QSocketNotifier>

#include <memory>
#include <optional>

struct wl_client;
struct wl_display;
struct wl_resource;

namespace velmo {

/// A Wayland desktop that knows one thing: how long nobody has used the PC. Programs find it by the
/// environment, while it lives.
class FakeCompositor {
public:
    FakeCompositor();
    ~FakeCompositor();

    /// What some program waits for; none while nobody does.
    std::optional<unsigned> wanted_time() const { return m_time; }
    void tell(bool idle);

    /// For the requests of its clients.
    static void take_request(wl_client* client, wl_resource* notifier, unsigned id, unsigned time,
                             wl_resource* seat);

private:
    void work();

    struct End {
        void operator()(wl_display* display) const;
    };
    TemporaryFolder m_folder;
    std::unique_ptr<wl_display, End> m_display;
    std::optional<QSocketNotifier> m_requests;
    std::optional<unsigned> m_time;
    wl_resource* m_notification = nullptr;
};

} // namespace velmo
