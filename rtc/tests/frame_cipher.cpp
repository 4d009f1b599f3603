#include "rtc/frame_cipher.h"

#include <gtest/gtest.h>

namespace velmo::rtc {
namespace {

Bytes bytes(std::string_view text) { return {text.begin(), text.end()}; }

TEST(FrameCipher, OnlyMembersOfTheRoomCanOpenFrames) {
    const auto room = Room::generate(true);
    FrameCipher ann(room), ben(room), stranger(Room::generate(true));
    const auto frame = bytes("a frame of some sound");
    Bytes first, second;
    ASSERT_TRUE(ann.seal(frame, 3, first));
    ASSERT_TRUE(ann.seal(frame, 3, second));
    EXPECT_EQ(Bytes(first.begin(), first.begin() + 3), bytes("a f"));
    EXPECT_NE(first, second) << "a nonce that serves twice gives the content away";
    EXPECT_EQ(ben.open(first, 3), frame);
    EXPECT_FALSE(stranger.open(first, 3));
    for (std::size_t i = 0; i < first.size(); ++i) {
        auto changed = first;
        changed[i] ^= 1;
        EXPECT_FALSE(ben.open(changed, 3)) << "byte " << i;
    }
    EXPECT_FALSE(ben.open(frame, 3)) << "sent in the clear";
    EXPECT_FALSE(ann.seal(bytes("ab"), 3, first)) << "all of it would stay readable";
}

} // namespace
} // namespace velmo::rtc
