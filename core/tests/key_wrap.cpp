/*
 * Wraps a random key and checks that only the same wrapping key, label and unchanged bytes give it
 * back, and that wrapping twice gives different bytes.
 */
#include "core/key_wrap.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(KeyWrap, RefusesAnotherLabelKeyOrByte) {
    auto wrapping = Secret<32>::random();
    auto key = Secret<32>::random();
    auto label = bytes_of("label");
    auto wrap = wrap_key(wrapping, key, label);

    EXPECT_EQ(unwrap_key(wrapping, wrap, label), key);
    EXPECT_FALSE(unwrap_key(wrapping, wrap, bytes_of("Label")));
    EXPECT_FALSE(unwrap_key(wrapping, wrap));
    EXPECT_FALSE(unwrap_key(Secret<32>::random(), wrap, label));
    EXPECT_FALSE(unwrap_key(wrapping, ByteView(wrap).first(59), label));
    // Each round flips one bit of a single byte, and the second XOR restores it, so changes never
    // add up.
    for (auto& byte : wrap) {
        byte ^= 0x10;
        EXPECT_FALSE(unwrap_key(wrapping, wrap, label));
        byte ^= 0x10;
    }
}

TEST(KeyWrap, WrapsTheSameKeyDifferentlyEachTime) {
    auto wrapping = Secret<32>::random();
    auto key = Secret<32>::random();
    EXPECT_NE(wrap_key(wrapping, key), wrap_key(wrapping, key));
}

} // namespace velmo
