#pragma once
#include "core/identity.h"
#include "core/statements.h"
#include "net/link_event.h"

#include <span>

/// The frames of the session with the account server, as values.
namespace velmo::net {

/// The server's greeting, which wants to be answered with a proof over its nonce.
struct Hello {
    std::string nonce;
};

/// Empty for a frame that asks nothing of anybody: a pong, or one that lacks what it needs.
using ServerFrame = std::variant<std::monostate, Hello, NetEvent>;

ServerFrame read_server_frame(json::Object frame);

/// Out of a "ready" or "tier" frame. What is missing or of another type counts as not granted.
AccountLimits account_limits(const json::Object& frame);

json::Object auth_frame(const StatementProof& proof);
json::Object status_frame(bool invisible);
json::Object watch_frame(std::span<const AccountId> accounts);
json::Object ack_frame(std::span<const std::string> mids);
json::Object send_frame(std::string_view to, std::string_view kind, ByteView sealed,
                        const json::Object& extras);

} // namespace velmo::net
