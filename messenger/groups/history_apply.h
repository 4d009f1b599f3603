#pragma once
#include "core/group_record.h"
#include "messenger/groups/history_page.h"
#include "store/rows.h"

#include <chrono>
#include <set>

namespace velmo::groups {

/// A record from a history page whose signature has been verified.
struct HistoryRecord {
    GroupRecord record;
    SignedBytes bytes;
};
/// The records of a page that have valid signatures and belong to the group.
std::vector<HistoryRecord> genuine_records(std::string_view group, const std::vector<SignedRecord>& records);

/// The member that a newcomer asks may have just come online, and not have processed their own waiting
/// messages yet. So a newcomer asks a second time after this delay, until somebody answers who has been
/// online for that long.
constexpr std::chrono::milliseconds time_to_settle{10'000};
/// The user has just learned that they have been in a group since that time, so a gap begins there.
std::string place_of_arrival(std::int64_t since);
bool has_to_ask_again(const ConversationRow& group);
/// Whether there are members who haven't been asked yet and may have what is missing. Those who were asked
/// are still catching up themselves.
sqlite::Result<bool> others_may_know_more(sqlite::Connection& db, const ConversationRow& group,
                                          const std::set<AccountId>& asked);
/// Nobody with the complete history has come online. Waits for them once more; after that, what the others
/// have sent together must be enough.
void settle_for_parts(ConversationRow& group);

/// How much the member who sent a page knows.
enum class Teller {
    KnowsAll,
    HasJustCome, ///< may not have processed the messages that were waiting for them
    CatchesUp,   ///< there may be gaps, and the end of their history isn't the end of the group's
};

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
