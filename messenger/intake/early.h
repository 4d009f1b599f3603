#pragma once
#include "messenger/intake/arrival.h"
#include "messenger/intake/handlers.h"

/// A new member's first message can overtake the record that adds them to a group. Messages to one of the
/// user's groups from somebody outside therefore wait for the next record, which shows whether they belong
/// there. If the user is the new member, that record can also be overtaken by the news that the group is in a
/// call.
namespace velmo::early {

sqlite::Result<bool> is_early(sqlite::Connection& db, const Arrival& arrival);
sqlite::Result<void> keep(sqlite::Connection& db, const Arrival& arrival);
/// Keeps the record of somebody who says that they own the group. They may be right if the previous owner has
/// left and the user doesn't know yet. Only each person's newest record is kept.
sqlite::Result<void> keep_claim(const Incoming& record);
sqlite::Result<bool> has_claimed(sqlite::Connection& db, std::string_view group, const AccountId& account);
/// Call this after a valid record, or when somebody left. Processes messages from people who are members now,
/// and discards the rest.
sqlite::Result<void> process(const Incoming& record);

} // namespace velmo::early
