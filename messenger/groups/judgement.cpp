#include "messenger/groups/judgement.h"

#include "messenger/groups/removals.h"

namespace velmo::groups {
namespace {

/// Of two changes with the same time, only one can count. The author of the other one repeats it.
bool replaces_own(const Known& group, const Envelope& change, const AccountId& author) {
    return group.by_user && change.ts == group.roster_ts && author > group.own;
}

Verdict verdict_of(const Known& group, const Envelope& change, const Roster& members,
                   const AccountId& author) {
    const auto* member = find(group.members, author);
    if (!member || !may_change(group.members, members, *member))
        return Verdict::Refused;
    if (change.ts > group.roster_ts || replaces_own(group, change, author))
        return Verdict::Counts;
    return change.ts == group.roster_ts ? Verdict::Repeated : Verdict::Overtaken;
}

/// A change shows that the user was out if it removes them but arrived too late, or if it says that they
/// joined later than they know.
bool tells_of_absence(const Known& group, const Judgement& judgement) {
    const auto* self = find(judgement.members, group.own);
    return judgement.counts() ? self && self->added_at > group.joined_at : !self;
}

} // namespace

Judgement judge(const Known& group, const Envelope& change, const AccountId& author) {
    const auto* member = find(group.members, author);
    Judgement judgement{.members = *change.members};
    // The owner's decision is final, and the owner may have kept these people in the group.
    if (member && role_of(*member) != GroupRole::Owner)
        take_out(judgement.members, group.removed);
    judgement.verdict = verdict_of(group, change, judgement.members, author);
    judgement.removes_late = member && !judgement.counts() &&
                             (change.ts < group.roster_ts || (change.ts == group.roster_ts && change.ids));
    judgement.was_absent = judgement.allowed() && tells_of_absence(group, judgement);
    // Older programs don't say which change theirs is based on. If it lists somebody who has been removed,
    // its author has missed one.
    judgement.since = change.since;
    if (!change.since && !group.removed.empty())
        judgement.since = 0;
    return judgement;
}

} // namespace velmo::groups
