#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace velmo {

/// The numbers are part of what the engine tells the window.
enum class LinkState : std::uint8_t {
    Offline = 0,
    Connecting = 1,
    Online = 2, ///< the server has accepted the account
};

/// What the server grants this account, and what of it is used up.
struct AccountLimits {
    std::string account{};                          ///< as the server names it
    std::string tier = "free";                      ///< the kind of account, "free" or "paid"
    std::optional<std::int64_t> offline_per_day{};  ///< messages for people who are offline; none: no limit
    std::int64_t max_body = 0;                      ///< largest message that waits for someone offline
    std::int64_t wait_days = 0;                     ///< how long it waits
    bool blobs = false;                             ///< whether files may wait on the server as well
    std::int64_t blob_max = 0;                      ///< the largest of them
    std::optional<std::int64_t> traffic_included{}; ///< bytes a month; none: the server names no figure
    std::int64_t offline_today = 0;
    std::int64_t traffic_month = 0;

    bool operator==(const AccountLimits&) const = default;
};

} // namespace velmo
