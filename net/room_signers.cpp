#include "net/room_signers.h"

#include <memory>

namespace velmo::net {
namespace {

using Statement = std::string (*)(std::string_view room_id, std::string_view nonce);

RoomSigner signer(Statement statement, const Identity& identity, std::string room) {
    return [statement, shared = std::make_shared<const Identity>(identity), room = std::move(room)](
               std::string_view nonce) { return sign_statement(*shared, statement(room, nonce)); };
}

} // namespace

RoomSigner host_signer(const Identity& identity, std::string room) {
    return signer(host_statement, identity, std::move(room));
}

RoomSigner relay_signer(const Identity& identity, std::string room) {
    return signer(relay_statement, identity, std::move(room));
}

} // namespace velmo::net
