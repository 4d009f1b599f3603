#pragma once
#include "core/envelope.h"
#include "messenger/groups/roster.h"

#include <cstdint>
#include <optional>
#include <vector>

/// Decides what a change by somebody else means for a group that the user is in.
namespace velmo::groups {

/// The group as the user knows it when the change arrives.
struct Known {
    const AccountId& own;
    const Roster& members;
    std::int64_t roster_ts = 0; ///< when it was last changed
    bool by_user = false;       ///< the user made that change
    std::optional<std::int64_t> joined_at{};
    std::vector<AccountId> removed{}; ///< people whom the new change lists although they were removed
};

enum class Verdict : std::uint8_t {
    Refused,  ///< its author may not make it, as far as the user knows
    Counts,   ///< it is the newest and replaces the state of the group
    Repeated, ///< it is the state of the group, and may have details that are missing here
    Overtaken ///< there has been a newer one
};

struct Judgement {
    Verdict verdict = Verdict::Refused;
    Roster members{};          ///< everybody who is in the group according to it
    bool removes_late = false; ///< the people whom it removes have to go, although it doesn't count otherwise
    bool was_absent = false;   ///< the user was out of the group for a while without knowing
    /// The time of the change that it is based on; nothing if its author seems to have heard of all.
    std::optional<std::int64_t> since{};

    bool allowed() const { return verdict != Verdict::Refused; }
    bool counts() const { return verdict == Verdict::Counts; }
};
Judgement judge(const Known& group, const Envelope& change, const AccountId& author);

} // namespace velmo::groups
