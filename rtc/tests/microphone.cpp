#include "rtc/call_microphone.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <deque>
#include <random>

namespace velmo::rtc {
namespace {

/// The speaker's sound reaches the microphone 60 ms later at half its strength.
TEST(VoiceCleaner, TakesTheEchoAway) {
    VoiceCleaner cleaner;
    std::mt19937 random(1); // NOLINT: the same every time
    std::normal_distribution<double> noise(0, 3000);
    std::deque<std::int16_t> room(sample_rate * 60 / 1000);
    double low = 0, before = 0, after = 0;
    for (int frame = 0; frame < 1000; ++frame) {
        StereoFrame played{};
        std::array<std::int16_t, frame_length> heard{};
        const double loudness = 1 + std::sin(frame / 15.0); // varies like speech
        for (std::size_t i = 0; i < heard.size(); ++i) {
            low = low * 0.9 + noise(random) * loudness * 0.3;
            played[2 * i] = played[2 * i + 1] = static_cast<std::int16_t>(low);
            room.push_back(played[2 * i]);
            heard[i] = static_cast<std::int16_t>(room.front() / 2);
            room.pop_front();
        }
        const auto energy = [&] {
            double sum = 1;
            for (const double sample : heard)
                sum += sample * sample;
            return sum;
        };
        const bool is_settled = frame >= 500;
        before += is_settled ? energy() : 0;
        cleaner.played(played);
        cleaner.clean(heard);
        after += is_settled ? energy() : 0;
    }
    EXPECT_LT(10 * std::log10(after / before), -25);
}

} // namespace
} // namespace velmo::rtc
