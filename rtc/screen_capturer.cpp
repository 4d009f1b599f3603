#include "rtc/screen_capturer.h"

#include "rtc/screens.h"
#include "rtc/x_errors.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <gio/gio.h>
#include <memory>
#include <modules/desktop_capture/desktop_and_cursor_composer.h>
#include <modules/desktop_capture/desktop_capture_options.h>
#include <modules/desktop_capture/linux/wayland/base_capturer_pipewire.h>
#include <modules/desktop_capture/linux/wayland/xdg_desktop_portal_utils.h>
#include <rtc_base/logging.h>

// Included last, because they define common words as macros.
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/Xge.h>

namespace velmo::rtc {
namespace {

/// When the last connection to the X server is closed, libXext frees its list of connections, even while
/// another thread is adding one. So one stays open.
void keep_connected() {
    static const bool is_kept = [] {
        int event = 0, error = 0;
        auto* display = XOpenDisplay(nullptr);
        return display && XGEQueryExtension(display, &event, &error) != 0; // this adds it to the list
    }();
    std::ignore = is_kept;
}

webrtc::DesktopCaptureOptions options() {
    survive_x_errors();
    if (!desktop_asks_itself())
        keep_connected();
    ::rtc::LogMessage::LogToDebug(::rtc::LS_NONE); // otherwise it writes to standard error
    auto options = webrtc::DesktopCaptureOptions::CreateDefault();
    options.set_allow_pipewire(true);
    return options;
}

/// Detects that the user cancelled the desktop's dialog, which the library reports as an ordinary error.
class GivingUp {
public:
    explicit GivingUp(std::function<void()> hear)
        : m_hear(std::move(hear)), m_bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)) {
        if (!m_bus)
            return;
        g_dbus_connection_set_exit_on_close(m_bus, FALSE); // velmo outlives the session bus
        m_requests = webrtc::xdg_portal::PrepareSignalHandle("", m_bus);
        m_subscription = g_dbus_connection_signal_subscribe(
            m_bus, "org.freedesktop.portal.Desktop", "org.freedesktop.portal.Request", "Response", nullptr,
            nullptr, G_DBUS_SIGNAL_FLAGS_NONE, on_response, this, nullptr);
    }
    ~GivingUp() {
        if (!m_bus)
            return;
        g_dbus_connection_signal_unsubscribe(m_bus, m_subscription);
        g_object_unref(m_bus);
    }
    GivingUp(const GivingUp&) = delete;
    GivingUp& operator=(const GivingUp&) = delete;

private:
    static void on_response(GDBusConnection*, const char*, const char* request, const char*, const char*,
                            GVariant* response, void* self_pointer) {
        constexpr std::uint32_t given_up = 1;
        auto& self = *static_cast<GivingUp*>(self_pointer);
        if (!std::string_view(request).starts_with(self.m_requests))
            return;
        std::uint32_t code = 0;
        if (g_variant_is_of_type(response, G_VARIANT_TYPE("(ua{sv})")) != FALSE)
            g_variant_get_child(response, 0, "u", &code);
        if (code == given_up)
            self.m_hear();
    }

    const std::function<void()> m_hear;
    GDBusConnection* const m_bus;
    /// How the paths of our requests begin, since answers to other programs arrive too.
    std::string m_requests;
    unsigned m_subscription = 0;
};

/// The library's own capturer reports neither the outcome of the dialog nor that sharing was ended from the
/// desktop.
class AskingCapturer final : public webrtc::BaseCapturerPipeWire {
public:
    AskingCapturer(const webrtc::DesktopCaptureOptions& options, std::function<void(DesktopAnswer)> hear)
        : BaseCapturerPipeWire(options, webrtc::CaptureType::kScreen), m_hear(std::move(hear)) {}

private:
    using Result = webrtc::xdg_portal::RequestResponse;

    void OnScreenCastRequestResult(Result result, std::uint32_t stream, int descriptor) override {
        BaseCapturerPipeWire::OnScreenCastRequestResult(result, stream, descriptor);
        tell(result == Result::kSuccess ? DesktopAnswer::Chosen : DesktopAnswer::Failed);
    }
    void OnScreenCastSessionClosed() override {
        BaseCapturerPipeWire::OnScreenCastSessionClosed();
        tell(DesktopAnswer::Ended);
    }
    void tell(DesktopAnswer answer) {
        if (!m_has_given_up)
            m_hear(answer);
    }

    const std::function<void(DesktopAnswer)> m_hear;
    bool m_has_given_up = false;
    const GivingUp m_giving_up{[this] {
        m_has_given_up = true;
        m_hear(DesktopAnswer::GivenUp);
    }};
};

/// Calls back with what a window on X11 says of itself, if it does.
void read_property(std::int64_t window, const char* name, const char* type, int format,
                   const std::function<void(const unsigned char*, std::size_t)>& take) {
    constexpr int longest = 256; // in pieces of 32 bits
    survive_x_errors();
    const std::unique_ptr<Display, decltype(&XCloseDisplay)> display(XOpenDisplay(nullptr), XCloseDisplay);
    if (!display)
        return;
    const auto word = [&](const char* text) { return XInternAtom(display.get(), text, False); };
    Atom given_type = 0;
    int given_format = 0;
    unsigned long count = 0, rest = 0; // NOLINT: as the library has it
    unsigned char* value = nullptr;
    const int result =
        XGetWindowProperty(display.get(), static_cast<Window>(window), word(name), 0, longest, False,
                           word(type), &given_type, &given_format, &count, &rest, &value);
    const std::unique_ptr<unsigned char, decltype(&XFree)> owned(value, XFree);
    if (result == Success && value && count > 0 && given_format == format)
        take(value, count);
}

constexpr std::string_view screen_word = "screen:", window_word = "window:";

} // namespace

std::optional<ScreenName> ScreenName::read(std::string_view id) {
    const bool is_window = id.starts_with(window_word);
    if (!is_window && !id.starts_with(screen_word))
        return std::nullopt;
    id.remove_prefix(screen_word.size());
    ScreenName name{is_window, 0};
    const auto [end, error] = std::from_chars(id.data(), id.data() + id.size(), name.number);
    if (error != std::errc() || end != id.data() + id.size() || name.number < 0)
        return std::nullopt;
    return name;
}

std::string ScreenName::text() const {
    return fmt::format("{}{}", is_window ? window_word : screen_word, number);
}

bool desktop_asks_itself() { return webrtc::DesktopCapturer::IsRunningUnderWayland(); }

std::unique_ptr<webrtc::DesktopCapturer> make_capturer(bool for_windows) {
    return for_windows ? webrtc::DesktopCapturer::CreateWindowCapturer(options())
                       : webrtc::DesktopCapturer::CreateScreenCapturer(options());
}

std::unique_ptr<webrtc::DesktopCapturer> make_capturer(const ScreenName& name) {
    const auto chosen = options();
    auto capturer = name.is_window ? webrtc::DesktopCapturer::CreateWindowCapturer(chosen)
                                   : webrtc::DesktopCapturer::CreateScreenCapturer(chosen);
    if (!capturer)
        return nullptr;
    webrtc::DesktopCapturer::SourceList sources;
    const auto is_chosen = [&](const auto& source) { return source.id == name.number; };
    if (!capturer->GetSourceList(&sources) || std::ranges::none_of(sources, is_chosen) ||
        !capturer->SelectSource(name.number))
        return nullptr;
    return std::make_unique<webrtc::DesktopAndCursorComposer>(std::move(capturer), chosen);
}

std::unique_ptr<webrtc::DesktopCapturer> make_asking_capturer(std::function<void(DesktopAnswer)> hear) {
    const auto chosen = options();
    // Most desktops report the pointer's position instead of drawing it into the picture.
    return std::make_unique<webrtc::DesktopAndCursorComposer>(
        std::make_unique<AskingCapturer>(chosen, std::move(hear)), chosen);
}

std::optional<std::uint32_t> owner_of(std::int64_t window) {
    std::optional<std::uint32_t> owner;
    read_property(window, "_NET_WM_PID", "CARDINAL", 32, [&](const unsigned char* value, std::size_t count) {
        if (count == 1) // NOLINTNEXTLINE: as the library has it
            owner = static_cast<std::uint32_t>(*reinterpret_cast<const unsigned long*>(value));
    });
    return owner;
}

std::optional<std::string> title_of(std::int64_t window) {
    std::optional<std::string> title;
    read_property(
        window, "_NET_WM_NAME", "UTF8_STRING", 8,
        [&](const unsigned char* value, std::size_t count) { title.emplace(value, value + count); });
    return title;
}

} // namespace velmo::rtc
