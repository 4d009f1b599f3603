#include "platform/desktop/session_bus.h"

#include <cstdlib>
#include <filesystem>

namespace velmo {

void never_start_a_session_bus() {
    constexpr auto address = "DBUS_SESSION_BUS_ADDRESS";
    if (std::getenv(address))
        return;
    const char* runtime_folder = std::getenv("XDG_RUNTIME_DIR");
    std::error_code missing;
    if (runtime_folder && std::filesystem::exists(std::filesystem::path(runtime_folder) / "bus", missing))
        return;
    // An unknown type of address, so that connecting fails immediately.
    ::setenv(address, "disabled:", 0);
}

} // namespace velmo
