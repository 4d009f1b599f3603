#pragma once
#include "core/bytes.h"
#include "core/json.h"

#include <optional>
#include <string>
#include <variant>

/// What the link to the account server reports, in the order in which it happened.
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

namespace link_event {

/// The state of the link changed.
struct Link {
    LinkState state;
};
/// The server accepted a new session. Follows Link with Online.
struct Ready {
    AccountLimits limits;
};
/// Limits or usage changed within a session.
struct Limits {
    AccountLimits limits;
};
/// Somebody sent this account a sealed message.
struct Message {
    std::string from; ///< the sender, as authenticated by the server
    std::string kind; ///< "msg", "sync", "eph" or "call"
    Bytes body;
    std::optional<std::string> mid{}; ///< to be acknowledged, or the server delivers the message again
    std::int64_t ts = 0;              ///< the server's time in milliseconds, or 0
};
/// A watched account came or went.
struct Presence {
    std::string account;
    bool online = false;
};
/// Any other frame, such as those of shared notes.
struct Other {
    json::Object frame;
};

} // namespace link_event

using NetEvent = std::variant<link_event::Link, link_event::Ready, link_event::Limits, link_event::Message,
                              link_event::Presence, link_event::Other>;

} // namespace velmo
