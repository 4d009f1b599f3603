#include "net/room_signers.h"

#include <gtest/gtest.h>

namespace velmo::net {

TEST(RoomSigners, SignTheirRoomAndTheGivenNonce) {
    auto identity = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
    auto host = host_signer(identity, "room");
    auto relay = relay_signer(identity, "room");
    for (std::string_view nonce : {"once", "twice", ""}) {
        EXPECT_EQ(verify_statement(host(nonce), host_statement("room", nonce)), identity.public_key());
        EXPECT_EQ(verify_statement(relay(nonce), relay_statement("room", nonce)), identity.public_key());
        EXPECT_FALSE(verify_statement(host(nonce), relay_statement("room", nonce)));
    }
}

} // namespace velmo::net
