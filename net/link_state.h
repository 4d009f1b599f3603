#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace velmo {

/// These numbers are part of what the engine tells the window.
enum class LinkState : std::uint8_t {
    Offline = 0,
    Connecting = 1,
    Online = 2, ///< the server has accepted the account
};

/// What the server grants this account, and how much of it is used up.
struct AccountLimits {
    std::string account{};     ///< the account's id as the server knows it
    std::string tier = "free"; ///< "free" or "paid"
    /// Messages a day to people who are offline; nothing: unlimited.
    std::optional<std::int64_t> offline_per_day{};
    std::int64_t max_body = 0;  ///< the largest message that can wait for somebody offline
    std::int64_t wait_days = 0; ///< how many days it waits
    bool blobs = false;         ///< whether the server also stores files for people who are offline
    std::int64_t blob_max = 0;  ///< the largest such file
    std::optional<std::int64_t> traffic_included{}; ///< bytes per month; nothing: the server gives no figure
    std::int64_t offline_today = 0;
    std::int64_t traffic_month = 0;

    bool operator==(const AccountLimits&) const = default;
};

} // namespace velmo
