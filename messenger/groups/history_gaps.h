#pragma once
#include "messenger/groups/history_page.h"
#include "store/rows.h"

#include <chrono>
#include <optional>
#include <set>
#include <string>

/// What the user is still missing of a group's history. Whoever fetches it may be interrupted, and continues
/// from there the next time. All functions run in the caller's transaction.
namespace velmo::groups {

/// The member that a newcomer asks may have just come online, and not have processed their own waiting
/// messages yet. So a newcomer asks a second time after this delay, until somebody answers who has been
/// online for that long.
constexpr std::chrono::milliseconds time_to_settle{10'000};

/// How much the member who sent a page knows.
enum class Teller {
    KnowsAll,
    HasJustCome, ///< may not have processed the messages that were waiting for them
    CatchesUp,   ///< there may be gaps, and the end of their history isn't the end of the group's
};

/// The user has just learned that they have been in the group since that time.
sqlite::Result<void> mark_arrived(sqlite::Connection& db, ConversationRow& group, std::int64_t since);

/// Notes where a page ends, and what that says about the rest. A gap ends where a page contains nothing new.
/// Only the last gap of a history that was never complete continues to the very beginning, and who asks again
/// continues to shortly before they came: of what was written since then, just a few messages may be missing.
/// Returns the place to continue from.
sqlite::Result<std::optional<std::string>> mark_page(sqlite::Connection& db, ConversationRow& group,
                                                     const std::optional<std::string>& next, bool news,
                                                     Teller teller);

/// Whether something is missing before that place.
sqlite::Result<bool> is_missing_before(sqlite::Connection& db, const ConversationRow& group,
                                       const HistoryPlace& place);
sqlite::Result<bool> is_complete(sqlite::Connection& db, const ConversationRow& group);

/// Whether there are members who haven't been asked yet and may have what is missing. Those who were asked
/// are still catching up themselves.
sqlite::Result<bool> others_may_know_more(sqlite::Connection& db, const ConversationRow& group,
                                          const std::set<AccountId>& asked);
/// Nobody with the complete history has come online. Waits for them once more; after that, what the others
/// have sent together must be enough.
sqlite::Result<void> settle_for_parts(sqlite::Connection& db, ConversationRow& group);

} // namespace velmo::groups
