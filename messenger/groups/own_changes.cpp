#include "messenger/groups/own_changes.h"

namespace velmo::groups {
namespace {

/// If a change is undone later than this, the user has to decide whether to repeat it.
constexpr auto kept_for = std::chrono::minutes(1);
/// Somebody may keep undoing a change, and each repetition is sent to the whole group.
constexpr int most_sent = 10;
constexpr std::size_t most_bases = 1000;

} // namespace

void OwnChanges::add(const std::string& group, std::int64_t ts, OwnChange change) {
    std::lock_guard lock(m_lock);
    m_groups[group].changes.emplace(ts, std::move(change));
}

bool OwnChanges::contains(const std::string& group, std::int64_t ts) {
    std::lock_guard lock(m_lock);
    const auto found = m_groups.find(group);
    return found != m_groups.end() && found->second.changes.contains(ts);
}

void OwnChanges::overrule(const std::string& group, std::int64_t ts) {
    std::lock_guard lock(m_lock);
    const auto found = m_groups.find(group);
    if (found == m_groups.end())
        return;
    while (auto change = found->second.changes.extract(ts)) {
        change.key() = ts - 1; // no other change is based on that
        found->second.changes.insert(std::move(change));
    }
}

void OwnChanges::add_base(const std::string& group, std::int64_t ts, std::int64_t since) {
    std::lock_guard lock(m_lock);
    const auto found = m_groups.find(group);
    if (found != m_groups.end() && found->second.bases.size() < most_bases)
        found->second.bases.insert_or_assign(ts, since);
}

bool OwnChanges::Group::lacks(std::int64_t change, std::int64_t ts) const {
    while (ts > change) {
        const auto base = bases.find(ts);
        if (base == bases.end() || base->second >= ts)
            return false;
        ts = base->second;
    }
    return ts < change;
}

std::vector<OwnChange> OwnChanges::take_missing(const std::string& group, std::int64_t ts) {
    std::lock_guard lock(m_lock);
    const auto found = m_groups.find(group);
    if (found == m_groups.end())
        return {};
    const auto oldest = std::chrono::steady_clock::now() - kept_for;
    std::vector<OwnChange> missing;
    std::erase_if(found->second.changes, [&](auto& entry) {
        auto& [time, change] = entry;
        if (change.wanted < oldest || change.sent >= most_sent)
            return true;
        const bool is_missing = found->second.lacks(time, ts);
        if (is_missing)
            missing.push_back(std::move(change));
        return is_missing;
    });
    if (found->second.changes.empty() && missing.empty())
        m_groups.erase(found);
    return missing;
}

} // namespace velmo::groups
