#pragma once
#include "store/sqlite.h"

/// Gives unused space in a database file back to the drive, for example after a large file was deleted.
/// SQLite keeps such space for later data and never returns it by itself.
namespace velmo::free_room {

/// Enables a database to give space back. Must run before the first table is created: a database that already
/// has tables must be rewritten for it, which happens once much of it is free and the rest is small.
sqlite::Result<void> prepare(sqlite::Connection& db);

/// Gives back a little space within the caller's write transaction. Returns false if there is nothing more to
/// give back.
sqlite::Result<bool> give_back_some(sqlite::Connection& db);

} // namespace velmo::free_room
