#include <gtest/gtest.h>

#include <modules/video_coding/timing/timestamp_extrapolator.h>

namespace velmo::rtc {
namespace {

using webrtc::Timestamp;

/// The PC was started 100 seconds ago, and the sender's clock begins anew in half a second.
struct VideoClock : testing::Test {
    void show_picture(double second) {
        clock.Update(Timestamp::Millis(100'000 + static_cast<int>(second * 1000)), sent(second));
    }
    static std::uint32_t sent(double second) {
        return static_cast<std::uint32_t>(-45'000 + static_cast<std::int64_t>(second * 90'000));
    }

    webrtc::TimestampExtrapolator clock{Timestamp::Seconds(100)};
};

TEST_F(VideoClock, GoesOnAfterAPause) {
    for (const double second : {0.0, 0.1, 0.6, 0.7, 30.0})
        show_picture(second);
    // The library finds the first picture too late, and starts over.
    if (clock.ExtrapolateLocalTime(sent(30)) < Timestamp::Seconds(120)) {
        clock.Reset(Timestamp::Seconds(130));
        show_picture(30);
    }
    for (const double second : {30.1, 30.2, 30.3})
        show_picture(second);
    EXPECT_NEAR(clock.ExtrapolateLocalTime(sent(30.4))->ms<double>(), 130'400, 20);
}

TEST_F(VideoClock, SurvivesPicturesFromBeforeThePcWasStarted) {
    for (const double second : {0.0, 0.1, 0.2, 0.3})
        show_picture(second);
    EXPECT_LT(clock.ExtrapolateLocalTime(sent(-20'000)), Timestamp::Seconds(1));
}

} // namespace
} // namespace velmo::rtc
