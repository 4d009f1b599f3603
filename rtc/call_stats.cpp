#include "rtc/call_stats.h"

#include "core/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <vector>

namespace velmo::rtc {
namespace {

using Limit = VideoStats::Limit;

std::string rate_of(const VideoStats& stats) {
    const auto kilobits = std::round(stats.bits / 1000), megabits = stats.bits / 1e6;
    const auto expected = stats.expected_bits.value_or(0) / 1e6;
    if (expected > 0 && stats.bits < 100'000)
        return fmt::format("{} kbit/s of {:.1f} Mbit/s", kilobits, expected);
    if (expected > 0)
        return fmt::format("{:.1f} of {:.1f} Mbit/s", megabits, expected);
    return stats.bits >= 1e6 ? fmt::format("{:.1f} Mbit/s", megabits) : fmt::format("{} kbit/s", kilobits);
}

/// "video/H264" is usually called H.264.
std::string codec_of(const VideoStats& stats) {
    auto name = stats.codec.substr(stats.codec.rfind('/') + 1);
    std::ranges::transform(name, name.begin(),
                           [](char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; });
    if (name == "H264")
        name = "H.264";
    if (name == "H265" || name == "HEVC")
        name = "H.265";
    const auto worker = text::lower(stats.implementation);
    constexpr std::array hardware = {"videotoolbox", "hardware", "mediacodec", "mediafoundation"};
    const auto is_named = [&](const char* word) { return worker.find(word) != worker.npos; };
    return std::ranges::any_of(hardware, is_named) ? name + " (hardware)" : name;
}

std::string limit_of(const VideoStats& stats) {
    switch (stats.limit) {
    case Limit::AtBudget:
        return "at the limit";
    case Limit::Upload:
        return "↑ your upload is full";
    case Limit::Download:
        return "↓ their download is full";
    case Limit::Connection:
        return "connection full";
    case Limit::Processor:
        return "limited by CPU";
    case Limit::None:
        break;
    }
    if (stats.limitation.empty())
        return {};
    return "limited by " + (stats.limitation == "cpu" ? "CPU" : stats.limitation);
}

/// Whether the line carries less than it should: the library says so, or it has given up part of the budget
/// and uses up the rest.
bool is_short(const VideoStats& stats, double target_bits) {
    return stats.limitation == "bandwidth" ||
           (stats.expected_bits && target_bits > 0 && *stats.expected_bits * 0.85 > target_bits &&
            stats.bits >= target_bits * 0.7);
}

} // namespace

std::string describe(const VideoStats& stats) {
    std::vector<std::string> pieces;
    if (stats.width > 0 && stats.height > 0)
        pieces.push_back(fmt::format("{}×{}", stats.width, stats.height));
    pieces.push_back(fmt::format("{} fps", std::round(stats.frames)));
    pieces.push_back(rate_of(stats));
    if (!stats.codec.empty())
        pieces.push_back(codec_of(stats));
    if (auto limit = limit_of(stats); !limit.empty())
        pieces.push_back(std::move(limit));
    return fmt::format("{}", fmt::join(pieces, " · "));
}

bool CallStats::knows(const std::string& peer) const {
    return m_before.contains({peer, false}) || m_before.contains({peer, true});
}

VideoStats CallStats::rated(const std::string& peer, bool is_outgoing, VideoCount count, Time now) {
    const auto [found, is_new] = m_before.try_emplace({peer, is_outgoing}, count.bytes, now);
    auto& [bytes, time] = found->second;
    if (!is_new && count.bytes >= bytes && now > time)
        count.stats.bits =
            static_cast<double>(count.bytes - bytes) * 8 / std::chrono::duration<double>(now - time).count();
    found->second = {count.bytes, now};
    return std::move(count.stats);
}

void CallStats::begin(std::map<std::string, LinkCount> counts, Time now) {
    for (auto& [peer, count] : counts) {
        if (count.incoming)
            rated(peer, false, std::move(*count.incoming), now);
        if (count.outgoing)
            rated(peer, true, std::move(*count.outgoing), now);
    }
}

std::map<std::string, PeerStats> CallStats::update(std::map<std::string, LinkCount> counts,
                                                   std::optional<int> budget, Time now) {
    std::map<std::string, PeerStats> result;
    std::map<std::string, int> limited;
    for (auto& [peer, count] : counts) {
        auto& stats = result[peer];
        stats.closed = count.closed;
        if (count.incoming)
            stats.incoming = rated(peer, false, std::move(*count.incoming), now);
        if (!count.outgoing)
            continue;
        const auto target = count.outgoing->target_bits;
        stats.outgoing = rated(peer, true, std::move(*count.outgoing), now);
        stats.outgoing->expected_bits = budget;
        limited[peer] = is_short(*stats.outgoing, target) ? m_limited[peer] + 1 : 0;
    }
    m_limited = std::move(limited);

    const auto is_limited = [](int times) { return times >= 2; };
    const bool all = std::ranges::all_of(m_limited | std::views::values, is_limited);
    for (const auto& [peer, times] : m_limited) {
        auto& stats = *result[peer].outgoing;
        if (stats.limitation == "cpu")
            stats.limit = Limit::Processor;
        else if (is_limited(times))
            stats.limit = m_limited.size() == 1 ? Limit::Connection : all ? Limit::Upload : Limit::Download;
        else if (stats.expected_bits && stats.bits >= *stats.expected_bits * 0.85)
            stats.limit = Limit::AtBudget;
    }
    return result;
}

} // namespace velmo::rtc
