#include "rtc/call_stats.h"

#include <gtest/gtest.h>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;
using Limit = VideoStats::Limit;

TEST(CallStats, AreDescribedInOneLine) {
    const std::pair<VideoStats, std::string_view> cases[] = {
        {{.width = 1280, .height = 720, .frames = 29.6, .bits = 1'234'567, .codec = "video/VP8"},
         "1280×720 · 30 fps · 1.2 Mbit/s · VP8"},
        {{.frames = 5, .bits = 80'000, .expected_bits = 2.5e6}, "5 fps · 80 kbit/s of 2.5 Mbit/s"},
        {{.bits = 2e6, .expected_bits = 6'220'800}, "0 fps · 2.0 of 6.2 Mbit/s"},
        {{.bits = 999'499, .codec = "video/h264", .implementation = "MediaFoundation"},
         "0 fps · 999 kbit/s · H.264 (hardware)"},
        {{.limitation = "bandwidth"}, "0 fps · 0 kbit/s · limited by bandwidth"},
        {{.limitation = "cpu", .limit = Limit::Download}, "0 fps · 0 kbit/s · ↓ their download is full"},
    };
    for (const auto& [stats, text] : cases)
        EXPECT_EQ(describe(stats), text);
}

/// The counters of a link that has been sending for this many seconds.
LinkCount sent(int seconds, std::string limitation, std::uint64_t bytes_a_second = 100'000) {
    VideoCount count{.stats = {.limitation = std::move(limitation)}, .bytes = bytes_a_second * seconds};
    return {.outgoing = count};
}

TEST(CallStats, FindTheLimitOfASharedScreen) {
    struct Case {
        std::string_view what;
        std::map<std::string, std::string> limitations; ///< by peer
        std::map<std::string, Limit> limits;            ///< once they have lasted for a while
    };
    for (const auto& [what, limitations, limits] : {
             Case{"nothing", {{"a", ""}}, {{"a", Limit::None}}},
             Case{"one line", {{"a", "bandwidth"}}, {{"a", Limit::Connection}}},
             Case{"ours",
                  {{"a", "bandwidth"}, {"b", "bandwidth"}},
                  {{"a", Limit::Upload}, {"b", Limit::Upload}}},
             Case{"theirs", {{"a", "bandwidth"}, {"b", ""}}, {{"a", Limit::Download}, {"b", Limit::None}}},
             Case{"the PC", {{"a", "cpu"}}, {{"a", Limit::Processor}}},
         }) {
        CallStats stats;
        const CallStats::Time start{};
        for (int second = 0; second < 3; ++second) {
            std::map<std::string, LinkCount> counts;
            for (const auto& [peer, limitation] : limitations)
                counts[peer] = sent(second, limitation);
            const auto result = stats.update(counts, 5'000'000, start + second * 1s);
            for (const auto& [peer, limit] : limits) {
                EXPECT_EQ(result.at(peer).outgoing->bits, second > 0 ? 800'000 : 0);
                if (second == 2) {
                    EXPECT_EQ(result.at(peer).outgoing->limit, limit) << what;
                }
            }
        }
    }
    CallStats stats;
    stats.begin({{"a", sent(0, "bandwidth")}}, {});
    EXPECT_EQ(
        stats.update({{"a", sent(1, "bandwidth")}}, 5'000'000, CallStats::Time{1s})["a"].outgoing->limit,
        Limit::None)
        << "it hasn't lasted yet";
    stats.begin({{"b", sent(1, "")}}, CallStats::Time{1s});
    EXPECT_EQ(
        stats.update({{"a", sent(2, "bandwidth")}}, 5'000'000, CallStats::Time{2s})["a"].outgoing->limit,
        Limit::Connection)
        << "whoever comes changes nothing for the others";

    stats = {};
    stats.update({{"a", sent(0, "", 600'000)}}, 5'000'000, {});
    EXPECT_EQ(
        stats.update({{"a", sent(1, "", 600'000)}}, 5'000'000, CallStats::Time{1s})["a"].outgoing->limit,
        Limit::AtBudget);
}

} // namespace
} // namespace velmo::rtc
