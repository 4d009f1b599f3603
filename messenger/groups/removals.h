#pragma once
#include "core/envelope.h"
#include "messenger/groups/roster.h"

/// A removal lasts. Each record lists everybody whom its author knew to be in the group, so that somebody
/// just removed would be back in with the next change by anybody who hadn't heard of it. Everything runs in
/// the caller's transaction.
namespace velmo::groups {

/// Those whom a record would bring back although they are gone: they haven't been added since.
sqlite::Result<std::vector<AccountId>> back_unawares(sqlite::Connection& db, const Roster& before,
                                                     const Envelope& record);
void take_out(Roster& roster, const std::vector<AccountId>& accounts);

/// A record that comes too late to count still takes out whom its author removed, unless they were added
/// since.
sqlite::Result<void> remove_late(MessengerState& state, sqlite::Connection& db, ConversationRow& group,
                                 const Roster& before, const Envelope& record, const Member& author);

/// When somebody is added now: later than ever before, whatever the clock says, so that nobody takes it for
/// what was before they went.
sqlite::Result<std::int64_t> time_of_arrival(sqlite::Connection& db, std::string_view group,
                                             const AccountId& account, std::int64_t now);

} // namespace velmo::groups
