#include "messenger/limits.h"
#include "messenger/records/conversations.h"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>

namespace velmo::conversations {
namespace {

constexpr std::int64_t minute = 60;
constexpr std::int64_t hour = 60 * minute;
constexpr std::int64_t day = 24 * hour;
constexpr std::int64_t week = 7 * day;

std::string duration(std::int64_t seconds) {
    if (seconds < hour)
        return fmt::format("{} min", seconds / minute);
    for (auto [unit, next, name] : {std::tuple(hour, day, "hour"), std::tuple(day, week, "day")})
        if (seconds < next)
            return seconds == unit ? fmt::format("1 {}", name) : fmt::format("{} {}s", seconds / unit, name);
    return seconds == week ? "1 week" : fmt::format("{} weeks", seconds / week);
}

} // namespace

std::optional<std::int64_t> expiry(const ConversationRow& conversation, std::int64_t since) {
    if (conversation.timer <= 0)
        return std::nullopt;
    return since + std::min(conversation.timer, longest_timer) * 1000;
}

std::string timer_line(std::int64_t seconds) {
    return seconds <= 0 ? "Disappearing messages off"
                        : fmt::format("Messages disappear after {}", duration(seconds));
}

} // namespace velmo::conversations
