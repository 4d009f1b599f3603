/*
 * Compares SHA-256 and both steps of HKDF with known results; the key from hkdf_extract is what
 * hkdf_expand works on.
 */
#include "core/hash.h"

#include "core/tests/hex.h"

#include <gtest/gtest.h>

namespace velmo {

namespace {

Bytes copy_of(const Secret<32>& secret) { return {secret.view().begin(), secret.view().end()}; }

} // namespace

TEST(Hash, Sha256MatchesThePublishedValue) {
    EXPECT_TRUE(std::ranges::equal(sha256(bytes_of("abc")),
                                   hex("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad")));
}

// The published test vectors of RFC 5869, with and without a salt.
TEST(Hash, DerivesKeysLikeTheStandard) {
    const Bytes material(22, 0x0b);
    // The 22 bytes go in as parts of 5 and 17 and must count as one joined input.
    auto key = hkdf_extract(hex("000102030405060708090a0b0c"),
                            {ByteView(material).first(5), ByteView(material).subspan(5)});
    EXPECT_EQ(copy_of(key), hex("077709362c2e32df0ddc3f0dc47bba6390b6c73bb50f9c3122ec844ad7c2b3e5"));
    // A Secret<32> comes back, so this compares the first 32 bytes of the longer published output.
    EXPECT_EQ(copy_of(hkdf_expand(key, {hex("f0f1f2f3f4f5f6f7f8f9")})),
              hex("3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf"));

    key = hkdf_extract({}, {material});
    EXPECT_EQ(copy_of(key), hex("19ef24a32c717b167f33a91d6f648bdf96596776afdb6377ac434c1c293ccb04"));
    EXPECT_EQ(copy_of(hkdf_expand(key, {})),
              hex("8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d"));
}

} // namespace velmo
