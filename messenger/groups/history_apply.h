#pragma once
#include "core/group_record.h"
#include "messenger/groups/history_page.h"
#include "store/rows.h"

#include <chrono>
#include <set>

namespace velmo::groups {

/// A record out of a history page, whose signature is genuine.
struct HistoryRecord {
    GroupRecord record;
    SignedBytes bytes;
};
/// Those of a page's records that are genuine and belong to the group.
std::vector<HistoryRecord> genuine_records(std::string_view group, const std::vector<SignedRecord>& records);

/// Whom a newcomer asks may only just have come online, and not have taken in yet what waited for them. So a
/// newcomer asks once more from there on, after this time.
constexpr std::chrono::milliseconds time_to_settle{10'000};
/// The user hears now that they are in a group since that time: a gap begins there.
std::string place_of_arrival(std::int64_t since);
bool has_to_ask_again(const ConversationRow& group);
/// Nobody who knows it all has come. They are waited for once more, and then what the others have told
/// together must do.
void settle_for_parts(ConversationRow& group);

/// Whether the member who sent a page has the whole history, or is still catching up: then there may be gaps
/// in what they tell, and it is no end of the history where theirs ends.
enum class Teller { KnowsAll, CatchesUp };

struct AppliedPage {
    std::uint64_t news = 0;            ///< records that changed something
    std::optional<std::string> next{}; ///< where the next page begins; none when nothing is missing
    std::set<std::string> changed;     ///< chats
    bool deleted = false;              ///< some messages are gone
};
/// Does to a group what its records did when they were new, whatever their order and however often they come,
/// and notes what is still missing. Runs in the caller's write transaction.
sqlite::Result<AppliedPage> apply_page(sqlite::Connection& db, const AccountId& own, const std::string& group,
                                       const std::vector<HistoryRecord>& records,
                                       const std::optional<std::string>& next,
                                       Teller teller = Teller::KnowsAll);

/// Takes in what others had passed on from people whom only now a list names. True when there was something.
sqlite::Result<bool> take_kept_records(sqlite::Connection& db, const AccountId& own, const std::string& id);

} // namespace velmo::groups
