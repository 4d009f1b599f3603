#include "core/aead.h"

#include "core/tests/hex.h"

#include <gtest/gtest.h>

namespace velmo {

class AeadTest : public testing::TestWithParam<Aead> {
protected:
    Bytes seal(ByteView data, ByteView plaintext) const {
        Bytes sealed;
        aead_seal(GetParam(), key, nonce, data, plaintext, sealed);
        return sealed;
    }
    Secret<32> key = Secret<32>::random();
    ByteArray<12> nonce = random_bytes<12>();
};
INSTANTIATE_TEST_SUITE_P(, AeadTest, testing::Values(Aead::ChaCha20Poly1305, Aead::Aes256Gcm));

TEST_P(AeadTest, OpensWhatItSealed) {
    for (const std::string_view text :
         {"", "a", "a text that fills more than one block of either cipher, and then some"}) {
        const auto sealed = seal(bytes_of("data"), bytes_of(text));
        EXPECT_EQ(sealed.size(), text.size() + aead_tag_size);
        const auto opened = aead_open(GetParam(), key, nonce, bytes_of("data"), sealed);
        ASSERT_TRUE(opened);
        EXPECT_EQ(text_of(*opened), text);
    }
}

TEST_P(AeadTest, RefusesChangedDataAndWrongKeys) {
    const auto sealed = seal(bytes_of("data"), bytes_of("text"));
    for (std::size_t i = 0; i < sealed.size(); ++i) {
        auto altered = sealed;
        altered[i] ^= 1;
        EXPECT_FALSE(aead_open(GetParam(), key, nonce, bytes_of("data"), altered)) << i;
    }
    EXPECT_FALSE(aead_open(GetParam(), key, nonce, bytes_of("Data"), sealed));
    EXPECT_FALSE(aead_open(GetParam(), key, nonce, {}, sealed));
    EXPECT_FALSE(aead_open(GetParam(), key, random_bytes<12>(), bytes_of("data"), sealed));
    EXPECT_FALSE(aead_open(GetParam(), Secret<32>::random(), nonce, bytes_of("data"), sealed));
    EXPECT_FALSE(aead_open(GetParam(), key, nonce, bytes_of("data"), ByteView(sealed).first(15)));
}

TEST(Aead, AesMatchesThePublishedTag) {
    Bytes sealed;
    aead_seal(Aead::Aes256Gcm, Secret<32>(), ByteArray<12>{}, {}, {}, sealed);
    EXPECT_EQ(sealed, hex("530f8afbc74536b9a963b4f1c4cb738b"));
}

} // namespace velmo
