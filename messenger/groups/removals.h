#pragma once
#include "core/envelope.h"
#include "messenger/groups/roster.h"

/// Makes sure that people who were removed from a group stay removed. Each record lists all members that its
/// author knew of. So the next change by somebody who hadn't heard of a removal would add that person again.
/// Everything runs in the caller's transaction.
namespace velmo::groups {

/// Notes that these people of the old roster aren't in the group any more.
sqlite::Result<void> add_removals(sqlite::Connection& db, std::string_view group, const Roster& before,
                                  const std::vector<AccountId>& accounts);

/// The people whom a record would bring back, although they were removed and haven't been added again.
sqlite::Result<std::vector<AccountId>> back_unawares(sqlite::Connection& db, const Roster& before,
                                                     const Envelope& record);
void take_out(Roster& roster, const std::vector<AccountId>& accounts);

/// Applies the removals of a record that is too old to count otherwise, except for people who have been added
/// again since.
sqlite::Result<void> remove_late(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                                 const Roster& before, const Envelope& record, const Member& author);

/// The time for adding somebody by this change. If they were in the group before, it is later than their
/// removal and every earlier time at which they were added, whatever the clocks say. Otherwise, others would
/// mistake it for their previous membership.
sqlite::Result<std::int64_t> time_of_arrival(sqlite::Connection& db, const Envelope& change,
                                             const AccountId& account);

} // namespace velmo::groups
