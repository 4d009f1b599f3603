/*
 * Checks that a secret is made only from bytes of exactly its own length, and that copies are
 * independent and compare by content.
 */
#include "core/secret.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(Secret, TakesOnlyItsOwnLength) {
    EXPECT_FALSE(Secret<16>::from(random_bytes<15>()));
    EXPECT_FALSE(Secret<16>::from(random_bytes<17>()));
    auto bytes = random_bytes<16>();
    auto secret = Secret<16>::from(bytes);
    ASSERT_TRUE(secret);
    EXPECT_TRUE(std::ranges::equal(secret->view(), bytes));
}

TEST(Secret, ComparesByValue) {
    auto secret = Secret<32>::random();
    auto copy = secret;
    EXPECT_EQ(copy, secret);
    // Changes the last byte, so a comparison that stops early would miss it.
    copy.writable()[31] ^= 1;
    EXPECT_FALSE(copy == secret);
}

} // namespace velmo
