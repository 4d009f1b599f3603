#pragma once
#include "messenger/intake/arrival.h"
#include "store/sqlite.h"

#include <vector>

/// Envelopes that this version can't take in: they wait for one that can.
namespace velmo::deferred {

/// Drops the envelope when too many wait already, of its sender or in all.
sqlite::Result<void> add(sqlite::Connection& db, const Arrival& arrival);
/// The row of the newest one; 0 when there is none.
sqlite::Result<std::int64_t> newest(sqlite::Connection& db);
/// The next ones behind one row and up to another, in the order of their arrival.
sqlite::Result<std::vector<Arrival>> next(sqlite::Connection& db, std::int64_t after, std::int64_t until);
/// What waits for something that is to be said about that conversation.
sqlite::Result<std::vector<Arrival>> of_conversation(sqlite::Connection& db, std::string_view conversation);
sqlite::Result<void> remove(sqlite::Connection& db, const Arrival& arrival);

} // namespace velmo::deferred
