#pragma once
#include "core/identity.h"
#include "core/statements.h"
#include "net/link_event.h"

#include <span>

/// The frames exchanged with the account server, as values.
namespace velmo::net {

/// The server's greeting. The client must answer with a proof that signs the nonce.
struct Hello {
    std::string nonce;
};

/// Empty for a frame that calls for no action: a pong, or one without the fields it needs.
using ServerFrame = std::variant<std::monostate, Hello, NetEvent>;

ServerFrame read_server_frame(json::Object frame);

/// Read from a "ready" or "tier" frame. Anything missing or of the wrong type counts as not granted.
AccountLimits account_limits(const json::Object& frame);

json::Object auth_frame(const StatementProof& proof);
json::Object status_frame(bool invisible);
json::Object watch_frame(std::span<const AccountId> accounts);
json::Object ack_frame(std::span<const std::string> mids);
json::Object send_frame(std::string_view to, std::string_view kind, ByteView sealed,
                        const json::Object& extras);

} // namespace velmo::net
