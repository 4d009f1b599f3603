#pragma once

namespace velmo {

/// From now on SQLite keeps its memory, and the messages and keys in it, out of the swap space and of core
/// dumps, and overwrites what it gives back. The lock lasts as far as the system lets this process lock
/// memory.
///
/// To be called before the first database is opened: later it has no effect, and says so with false.
///
/// SQLCipher offers the same, but by two system calls for every piece of memory, however small: a search in
/// 100,000 messages took 17 times as long.
bool lock_database_memory();

} // namespace velmo
