#pragma once
#include "platform/tests/temporary_folder.h"

#include <QSocketNotifier>

#include <memory>
#include <optional>

struct wl_client;
struct wl_display;
struct wl_resource;

namespace velmo {

/// A Wayland compositor that only supports idle notifications. While it exists, programs find it through the
/// environment.
class FakeCompositor {
public:
    FakeCompositor();
    ~FakeCompositor();

    /// The idle time that a client has asked for, if any.
    std::optional<unsigned> wanted_time() const { return m_time; }
    void tell(bool idle);

    /// Handles the requests of its clients.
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
