#include "rtc/call_trial.h"

#include <gtest/gtest.h>

namespace velmo::rtc {

TEST(CallTrial, OffersTheCodecsOfCalls) {
    const auto sdp = sample_offer(std::chrono::seconds(60));
    ASSERT_TRUE(sdp) << sdp.error();
    EXPECT_EQ(media_sections(*sdp), 2);
    for (const auto* codec : {"opus", "vp8", "vp9"})
        EXPECT_TRUE(offers_codec(*sdp, codec)) << codec;
}

TEST(CallTrial, CodecsAreFoundInTheirLinesAlone) {
    struct {
        std::string_view line, codec;
        bool offered;
    } cases[] = {
        {"a=rtpmap:96 VP8/90000", "vp8", true},      {"a=rtpmap:111 opus/48000/2\r", "opus", true},
        {"a=fmtp:96 vp8/90000", "vp8", false},       {"a=rtpmap:96 VP8", "vp8", false},
        {"a=rtpmap:97 rtx-vp8/90000", "vp8", false},
    };
    for (const auto& [line, codec, offered] : cases)
        EXPECT_EQ(offers_codec("v=0\r\n" + std::string(line) + "\ns=-", codec), offered) << line;
    EXPECT_EQ(media_sections("m=audio 9\r\nm=application 9\r\nm=video 9\r\na=m=video"), 2);
}

} // namespace velmo::rtc
