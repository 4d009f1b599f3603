#pragma once
#include "messenger/intake/arrival.h"
#include "messenger/intake/handlers.h"

/// A new member's first message can overtake the record that brings them into a group. What comes to one of
/// the user's groups from somebody outside waits for the next record, which says whether it belongs there.
namespace velmo::early {

sqlite::Result<bool> is_early(sqlite::Connection& db, const Arrival& arrival);
sqlite::Result<void> keep(sqlite::Connection& db, const Arrival& arrival);
/// Somebody says that they own the group. They may be right, and the owner has left, but the user hasn't
/// heard that yet. Only the newest such record of a person is kept.
sqlite::Result<void> keep_claim(const Incoming& record);
sqlite::Result<bool> has_claimed(sqlite::Connection& db, std::string_view group, const AccountId& account);
/// After a record that counts, or when somebody left: takes in what came from those who are members now, and
/// drops the rest.
sqlite::Result<void> take(const Incoming& record);

} // namespace velmo::early
