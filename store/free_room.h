#pragma once
#include "store/sqlite.h"

/// Room in a database's file that nothing uses any more, such as that of a large file that was deleted.
/// SQLite keeps it for what comes next, and the drive never gets it back by itself.
namespace velmo::free_room {

/// Lets a database give room back. Comes before its first table: one that has tables has to be written anew
/// for that, which happens once much of it is free and the rest is small.
sqlite::Result<void> prepare(sqlite::Connection& db);

/// Gives back a little, in the caller's write transaction. False when there is no more to give back.
sqlite::Result<bool> give_back_some(sqlite::Connection& db);

} // namespace velmo::free_room
