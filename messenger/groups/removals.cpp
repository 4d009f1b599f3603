#include "messenger/groups/removals.h"

#include "core/ids.h"
#include "messenger/groups/change.h"

#include <algorithm>

namespace velmo::groups {
namespace {

constexpr std::int64_t day = 24LL * 60 * 60 * 1000;

/// When somebody who is no longer in the group was last added. This comes from others, so it is limited to a
/// time shortly after now.
sqlite::Result<std::optional<std::int64_t>> last_arrival(sqlite::Connection& db, std::string_view group,
                                                         std::string_view account) {
    const auto time = TRY(db.first<std::optional<std::int64_t>>(
        "SELECT addedAt FROM groupPerson WHERE conv = ? AND account = ?", group, account));
    return time && *time ? std::optional(std::min(**time, now_ms() + day)) : std::nullopt;
}

/// The people whom the author of a change has removed. Older programs don't list them, but every member knows
/// who was in the group when they joined.
std::vector<AccountId> removed_by(const Member& author, const Roster& before, const Envelope& record) {
    const bool is_older = !record.since && record.history; // other records only say who owns the group
    if (!is_older)
        return record.ids.value_or(std::vector<AccountId>());
    std::vector<AccountId> accounts;
    for (const auto& member : before)
        if (!find(*record.members, member.account) && member.added_at && member.added_at <= author.added_at)
            accounts.push_back(member.account);
    return accounts;
}

} // namespace

sqlite::Result<void> add_removals(sqlite::Connection& db, std::string_view group, const Roster& before,
                                  const std::vector<AccountId>& accounts) {
    for (const auto& account : accounts)
        if (const auto* member = find(before, account))
            TRY(db.run("UPDATE groupPerson SET addedAt = ? WHERE conv = ? AND account = ?", member->added_at,
                       group, account));
    return {};
}

sqlite::Result<std::vector<AccountId>> back_unawares(sqlite::Connection& db, const Roster& before,
                                                     const Envelope& record) {
    std::vector<AccountId> accounts;
    for (const auto& member : *record.members) {
        if (find(before, member.account))
            continue;
        const auto arrival = TRY(last_arrival(db, *record.conv, member.account));
        if (arrival && member.added_at.value_or(0) <= *arrival)
            accounts.push_back(member.account);
    }
    return accounts;
}

void take_out(Roster& roster, const std::vector<AccountId>& accounts) {
    std::erase_if(roster,
                  [&](const Member& member) { return std::ranges::count(accounts, member.account) > 0; });
}

sqlite::Result<void> remove_late(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                                 const Roster& before, const Envelope& record, const Member& author) {
    auto standing = TRY(record_of(state, db, group));
    standing.ids.emplace();
    for (const auto& account : removed_by(author, before, record))
        if (const auto* member = find(before, account); member && member->added_at.value_or(0) <= record.ts)
            standing.ids->push_back(account);
    take_out(*standing.members, *standing.ids);
    if (standing.members->size() < before.size() && may_change(before, *standing.members, author))
        TRY(apply(state, db, group, before, standing, author.account));
    return {};
}

sqlite::Result<std::int64_t> time_of_arrival(sqlite::Connection& db, const Envelope& change,
                                             const AccountId& account) {
    const auto last = TRY(last_arrival(db, *change.conv, account));
    return last ? std::max(change.ts, *last + 1) : now_ms();
}

} // namespace velmo::groups
