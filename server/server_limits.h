#pragma once
#include <cstdint>
#include <string_view>

namespace velmo {

/// What the account server grants its accounts, and how long it waits for them. All values are whole numbers,
/// so that tests can change any of them by name while the server is running.
struct ServerLimits {
    static constexpr std::int64_t unlimited = -1;

    // Reported to every account:
    std::int64_t offline_per_day = 5000; ///< messages that an account may send to people who are offline
    std::int64_t max_body = 6144;        ///< size of the largest of these, in bytes
    std::int64_t wait_days = 30;         ///< how long messages and files are kept
    std::int64_t blobs = 1;              ///< whether files are kept as well
    std::int64_t blob_max = 104'857'600; ///< size of the largest file, in bytes
    std::int64_t traffic_included = unlimited; ///< bytes per month; this server doesn't count them

    /// Also apply max_body to people who are online.
    std::int64_t max_body_always = 0;

    // Connections:
    std::int64_t frames_per_second = 200; ///< from one client; anything faster waits in its socket
    std::int64_t sign_in_ms = 30'000;     ///< until a new connection must have identified itself
    std::int64_t idle_ms = 60'000;        ///< without receiving a single byte from a client
    std::int64_t settle_ms = 250;         ///< for a new session to say that it wants to be invisible

    std::int64_t clean_up_ms = 60'000; ///< between two searches for expired data

    // Rooms for calls and direct file transfers:
    std::int64_t direct_room_people = 4;
    std::int64_t call_people = 20;
    std::int64_t host_return_ms = 30'000; ///< for a host whose connection broke
};

/// Finds a limit by its name; null if there is none.
std::int64_t* limit_named(ServerLimits& limits, std::string_view name);

} // namespace velmo
