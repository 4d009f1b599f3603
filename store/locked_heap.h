#pragma once

namespace velmo {

/// Makes SQLite keep its memory, including messages and keys, out of swap space and core dumps, and overwrite
/// it when freed. How much gets locked depends on the process's limits.
///
/// Call this before opening the first database; later it has no effect and returns false.
///
/// SQLCipher has this feature too, but makes two system calls for every allocation, however small: a search
/// in 100,000 messages took 17 times as long.
bool lock_database_memory();

} // namespace velmo
