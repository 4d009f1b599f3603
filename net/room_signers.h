#pragma once
#include "core/statements.h"

#include <functional>

namespace velmo::net {

/// Signs a statement about one call room over the nonce of the signalling server. The signalling side gets
/// this instead of the account's key. Copies share one key, which is wiped with the last of them.
using RoomSigner = std::function<StatementProof(std::string_view nonce)>;

/// Shows that this account hosts the room.
RoomSigner host_signer(const Identity& identity, std::string room);
/// Shows that this account vouches for the call's use of the relay.
RoomSigner relay_signer(const Identity& identity, std::string room);

} // namespace velmo::net
