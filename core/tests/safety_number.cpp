/*
 * Checks the number that two people compare: swapping the keys must not change it, while a
 * different pair gives another one.
 */
#include "core/safety_number.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(SafetyNumber, IsTheSameOnBothSides) {
    const Bytes one(32, 1);
    Bytes other(32, 2);
    other.back() = 255;
    const auto* number = "041080201 158012010 106048132 006022012 180112032";
    EXPECT_EQ(safety_number(one, other), number);
    EXPECT_EQ(safety_number(other, one), number);
    EXPECT_NE(safety_number(one, one), number);
}

} // namespace velmo
