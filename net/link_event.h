#pragma once
#include "core/bytes.h"
#include "core/json.h"
#include "net/link_state.h"

#include <optional>
#include <string>
#include <variant>

/// What the link to the account server reports, in the order it happened.
namespace velmo {

namespace link_event {

/// The state of the link changed.
struct Link {
    LinkState state;
};
/// The server accepted a new session. Always follows a Link event with Online.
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
    std::optional<std::string> mid{}; ///< acknowledge it, or the server delivers the message again
    std::int64_t ts = 0;              ///< the server's time in milliseconds, or 0
};
/// A watched account came online or went offline.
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
