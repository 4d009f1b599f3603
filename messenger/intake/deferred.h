#pragma once
#include "messenger/intake/arrival.h"
#include "store/sqlite.h"

#include <vector>

/// Stores envelopes that this version can't process, until a version that can.
namespace velmo::deferred {

/// Drops the envelope if too many are waiting already, from its sender or in total.
sqlite::Result<void> add(sqlite::Connection& db, const Arrival& arrival);
/// The row of the newest one; 0 if there is none.
sqlite::Result<std::int64_t> newest(sqlite::Connection& db);
/// The next ones after one row and up to another, in the order they arrived.
sqlite::Result<std::vector<Arrival>> next(sqlite::Connection& db, std::int64_t after, std::int64_t until);
/// The ones that wait for news about this conversation.
sqlite::Result<std::vector<Arrival>> of_conversation(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> remove(sqlite::Connection& db, const Arrival& arrival);

} // namespace velmo::deferred
