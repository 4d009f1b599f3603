/*
 * Covers the keys of a user and the signed statements that rest on them. An identity comes from
 * two secrets: the first gives the signing key and the account, the second the key for agreeing on
 * a shared secret. A statement is a label and its fields joined by bars. The proof carries the
 * signer's public key and signature but not the text, so the verifier has to build the statement
 * from what it expects.
 */
#include "core/base64url.h"
#include "core/statements.h"
#include "core/tests/hex.h"

#include <gtest/gtest.h>

namespace velmo {

namespace {

Identity new_identity() { return Identity::from_keys(Secret<32>::random(), Secret<32>::random()); }

// Needs 64 digits for the 32 bytes, as the result is dereferenced without a check.
Secret<32> secret_of(std::string_view digits) { return *Secret<32>::from(hex(digits)); }

} // namespace

// Published test vectors: the third signature of RFC 8032 and a key pair of RFC 9180.
TEST(Identity, DerivesPublicKeysLikeTheStandards) {
    const auto identity =
        Identity::from_keys(secret_of("c5a42b1e6cff00cb6cbe1ff0f18390338fae4f0723a630deeafe7afc8a040c84"),
                            secret_of("3cac9c63d2eaff42fb676907eed5e9b4e6262cc67dabcf6a0ac8ae85589fde4d"));
    EXPECT_TRUE(std::ranges::equal(identity.public_key(),
                                   hex("fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025")));
    EXPECT_TRUE(std::ranges::equal(identity.x25519_public(),
                                   hex("1a478716d63cb2e16786ee93004486dc151e988b34b475043d3e0175bdb01c44")));
    EXPECT_TRUE(std::ranges::equal(identity.sign(hex("af82")),
                                   hex("6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac"
                                       "18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a")));
}

TEST(Identity, AccountFollowsFromTheSigningKeyAlone) {
    const auto seed = Secret<32>::random();
    const auto identity = Identity::from_keys(seed, Secret<32>::random());
    // The account is 16 bytes in base64url and can be computed from the public signing key, so
    // whoever holds that key can check the account against it.
    EXPECT_TRUE(b64url_array<16>(identity.account()));
    EXPECT_EQ(identity.account(), Identity::from_keys(seed, Secret<32>::random()).account());
    EXPECT_NE(identity.account(), new_identity().account());
    EXPECT_EQ(identity.account(), account_id(identity.public_key()));
}

TEST(Identity, TwoAgreeOnOneSecret) {
    const auto anna = new_identity(), bert = new_identity();
    const auto secret = anna.agree(bert.x25519_public());
    ASSERT_TRUE(secret);
    EXPECT_EQ(secret, bert.agree(anna.x25519_public()));
    EXPECT_FALSE(anna.agree(PublicKey{})); // gives zero with every secret
}

TEST(Identity, SignaturesHoldForOneMessageAndOneKey) {
    const auto identity = new_identity();
    const auto signature = identity.sign(bytes_of("yes"));
    EXPECT_TRUE(verify_signature(identity.public_key(), bytes_of("yes"), signature));
    EXPECT_FALSE(verify_signature(identity.public_key(), bytes_of("no"), signature));
    EXPECT_FALSE(verify_signature(new_identity().public_key(), bytes_of("yes"), signature));
    EXPECT_FALSE(verify_signature({}, bytes_of("yes"), signature));
    EXPECT_FALSE(verify_signature(identity.public_key(), bytes_of("yes"), ByteView(signature).first(63)));
}

TEST(Statements, ProveWhoSignedWhat) {
    const auto identity = new_identity();
    const auto proof = auth_proof(identity, "nonce|1");
    // Success gives the signer's key, not just a yes; the caller still has to compare it with the
    // one it expects.
    EXPECT_EQ(verify_statement(proof, "velmo/auth/v1|nonce|1"), identity.public_key());
    EXPECT_FALSE(verify_statement(proof, auth_statement("nonce|2")));
    // The label keeps a proof made for one purpose from counting for another, even with the same
    // nonce.
    EXPECT_FALSE(verify_statement(proof, "velmo/join/v1|nonce|1"));
    // The key must come without base64 padding, and key and signature cannot change places.
    EXPECT_FALSE(verify_statement({proof.pub + "=", proof.sig}, auth_statement("nonce|1")));
    EXPECT_FALSE(verify_statement({proof.sig, proof.pub}, auth_statement("nonce|1")));
}

TEST(Statements, EachHasItsLabelAndFields) {
    EXPECT_EQ(join_statement("room", "n"), "velmo/join/v1|room|n");
    EXPECT_EQ(place_statement("room", "n"), "velmo/place/v1|room|n");
    EXPECT_EQ(host_statement("room", "n"), "velmo/host/v2|room|n");
    EXPECT_EQ(relay_statement("room", "n"), "velmo/relay/v2|room|n");
    EXPECT_EQ(presence_statement("call", "anna", "bert", "Anna"), "velmo/who/v1|call|anna|bert|Anna");
}

TEST(Statements, PresenceSignsTheNameThatItSends) {
    const auto identity = new_identity();
    std::string name, first_64;
    // A flag is two code points, so the 64 flags that are kept are 128 of them; a limit of 64 code
    // points would leave 32 flags.
    for (int i = 0; i < 70; ++i) {
        name += "🇩🇪";
        if (i < 64)
            first_64 += "🇩🇪";
    }
    // The name is shortened before it is signed and returned in that form. A receiver has to check
    // against presence.name, because the full 70 flags would give a different statement.
    const auto presence = presence_proof(identity, "call", identity.account(), "bert", name);
    EXPECT_EQ(presence.name, first_64);
    EXPECT_TRUE(
        verify_statement(presence.proof, presence_statement("call", identity.account(), "bert", first_64)));
}

} // namespace velmo
