#pragma once
#include "core/group_record.h"
#include "messenger/groups/history_gaps.h"

#include <set>

namespace velmo::groups {

/// A record from a history page whose signature has been verified.
struct HistoryRecord {
    GroupRecord record;
    SignedBytes bytes;
};
/// The records of a page that have valid signatures and belong to the group.
std::vector<HistoryRecord> genuine_records(std::string_view group, const std::vector<SignedRecord>& records);

struct AppliedPage {
    std::uint64_t news = 0;            ///< records that changed something
    std::optional<std::string> next{}; ///< where the next page starts; nothing if the history is complete
    std::set<std::string> changed;     ///< chats
    bool deleted = false;              ///< some messages were deleted
};
/// Applies the records of a page as if they had arrived when they were new, regardless of their order and of
/// repetitions, and notes what is still missing. Runs in the caller's write transaction.
sqlite::Result<AppliedPage> apply_page(sqlite::Connection& db, const AccountId& own, const std::string& group,
                                       const std::vector<HistoryRecord>& records,
                                       const std::optional<std::string>& next,
                                       Teller teller = Teller::KnowsAll);

/// Applies records that arrived before their authors were known to be members. Returns true if there were
/// any.
sqlite::Result<bool> take_kept_records(sqlite::Connection& db, const AccountId& own, const std::string& id);

} // namespace velmo::groups
