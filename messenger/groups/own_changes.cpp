#include "messenger/groups/own_changes.h"

#include <algorithm>

namespace velmo::groups {
namespace {

/// If a change is undone later than this, the user has to decide whether to repeat it.
constexpr auto kept_for = std::chrono::minutes(1);
/// Somebody may keep undoing a change, and each repetition is sent to the whole group.
constexpr int most_repeats = 5;

} // namespace

void OwnChanges::note(const std::string& group, std::int64_t ts, OwnChange change) {
    std::lock_guard lock(m_lock);
    m_entries.push_back({.group = group, .ts = ts, .change = std::move(change)});
}

bool OwnChanges::contains(std::string_view group, std::int64_t ts) {
    std::lock_guard lock(m_lock);
    return std::ranges::any_of(m_entries,
                               [&](const Entry& entry) { return entry.group == group && entry.ts == ts; });
}

std::vector<OwnChange> OwnChanges::take(const std::string& group, std::int64_t after, std::int64_t before) {
    const auto oldest = std::chrono::steady_clock::now() - kept_for;
    std::vector<OwnChange> changes;
    std::lock_guard lock(m_lock);
    std::erase_if(m_entries, [&](Entry& entry) {
        const bool is_old = entry.change.wanted < oldest;
        const bool is_between = entry.group == group && entry.ts > after && entry.ts < before;
        if (is_between && !is_old && ++entry.change.repeats <= most_repeats)
            changes.push_back(std::move(entry.change));
        return is_between || is_old;
    });
    return changes;
}

} // namespace velmo::groups
