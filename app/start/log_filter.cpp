/*
 * Turns a comma-separated rule text into a list of targets with levels, then judges a log line by
 * the rule with the longest target that covers it. The list starts with a rule for all components
 * at level error, so the search has a match to begin with.
 */
#include "app/start/log_filter.h"

#include "core/text.h"

#include <algorithm>
#include <optional>
#include <ranges>

namespace velmo {

namespace {

std::optional<log::Level> level_of(std::string_view word) {
    // A word's position is cast to log::Level, so this order must match the enumerators.
    constexpr std::array words{"error", "warn", "info", "debug", "trace"};
    const auto found = std::ranges::find(words, text::lower(word));
    return found == words.end() ? std::nullopt : std::optional(log::Level(found - words.begin()));
}

// "velmo" doesn't cover "velmo_net", because "::" must follow the shared beginning.
bool belongs_to(std::string_view target, std::string_view component) {
    return component.empty() ||
           (target.starts_with(component) &&
            (target.size() == component.size() || target.substr(component.size()).starts_with("::")));
}

} // namespace

LogFilter::LogFilter(std::string_view rules) : m_rules{{"", log::Level::Error}} {
    for (const auto piece : std::views::split(rules, ',')) {
        const auto rule = text::trim(std::string_view(piece.begin(), piece.end()));
        const auto mark = rule.rfind('=');
        const auto target = mark == rule.npos ? std::string_view() : rule.substr(0, mark);
        // Without '=', mark is npos and npos + 1 wraps to 0, so the whole rule is read as a level.
        if (const auto level = level_of(rule.substr(mark + 1)))
            m_rules.push_back({std::string(target), *level});
    }
}

bool LogFilter::lets_pass(log::Level level, std::string_view target) const {
    const auto* closest = &m_rules.front();
    for (const auto& rule : m_rules)
        if (belongs_to(target, rule.target) && rule.target.size() >= closest->target.size())
            closest = &rule;
    return level <= closest->level;
}

} // namespace velmo
