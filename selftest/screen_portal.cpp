#include "selftest/screen_portal.h"

#include "core/try.h"

#include <fmt/ranges.h>

#include <gio/gio.h>
#include <memory>

namespace velmo::selftest {
namespace {

template <auto release> struct Releaser {
    template <class T> void operator()(T* object) const { release(object); }
};
using Bus = std::unique_ptr<GDBusConnection, Releaser<g_object_unref>>;
using Variant = std::unique_ptr<GVariant, Releaser<g_variant_unref>>;

std::unexpected<std::string> failure(GError* error) {
    std::string text = error->message;
    g_error_free(error);
    return std::unexpected("the desktop doesn't offer it: " + text);
}

std::expected<std::uint32_t, std::string> read_property(GDBusConnection* bus, const char* name) {
    constexpr int patience_ms = 4000;
    GError* error = nullptr;
    const Variant answer(g_dbus_connection_call_sync(
        bus, "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
        "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", "org.freedesktop.portal.ScreenCast", name), G_VARIANT_TYPE("(v)"),
        G_DBUS_CALL_FLAGS_NONE, patience_ms, nullptr, &error));
    if (!answer)
        return failure(error);
    GVariant* inside = nullptr;
    g_variant_get(answer.get(), "(v)", &inside);
    const Variant value(inside);
    return g_variant_is_of_type(inside, G_VARIANT_TYPE_UINT32) ? g_variant_get_uint32(inside) : 0;
}

} // namespace

Finding ask_screen_portal() {
    GError* error = nullptr;
    const Bus bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error));
    if (!bus)
        return failure(error);
    // Otherwise GLib ends the whole program when the session bus goes away.
    g_dbus_connection_set_exit_on_close(bus.get(), FALSE);

    const auto version = TRY(read_property(bus.get(), "version"));
    const auto types = TRY(read_property(bus.get(), "AvailableSourceTypes"));
    std::vector<const char*> names;
    for (const auto& [type, name] : {std::pair(1U, "screens"), std::pair(2U, "windows")})
        if (types & type)
            names.push_back(name);
    if (names.empty())
        return std::unexpected(
            fmt::format("the desktop offers nothing to share (portal version {})", version));
    return fmt::format(
        "the desktop offers {} (portal version {}); no picture taken, since it would ask for it",
        fmt::join(names, " and "), version);
}

} // namespace velmo::selftest
