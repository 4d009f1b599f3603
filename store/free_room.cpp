#include "store/free_room.h"

#include <fmt/format.h>

namespace velmo::free_room {
namespace {

constexpr std::int64_t pages_in_a_megabyte = 256;
constexpr auto kept_for_more = 16 * pages_in_a_megabyte;
constexpr auto at_once = 1 * pages_in_a_megabyte; ///< others wait for a few hundredths of a second
/// Rewriting a database takes one second per 40 MB, and as much memory.
constexpr auto worth_writing_anew = 32 * pages_in_a_megabyte;
constexpr auto most_to_write_anew = 100 * pages_in_a_megabyte;

sqlite::Result<std::int64_t> unused(sqlite::Connection& db) {
    return db.one<std::int64_t>("PRAGMA freelist_count");
}

} // namespace

sqlite::Result<void> prepare(sqlite::Connection& db) {
    if (TRY(db.one<std::int64_t>("PRAGMA auto_vacuum")) != 0)
        return {};
    TRY(db.execute("PRAGMA auto_vacuum = INCREMENTAL"));
    const auto free = TRY(unused(db));
    const auto used = TRY(db.one<std::int64_t>("PRAGMA page_count")) - free;
    if (free <= worth_writing_anew || used >= most_to_write_anew)
        return {};
    const auto written = db.execute("VACUUM");
    // The log has grown as large as the database, or has filled the drive.
    TRY(db.execute("PRAGMA wal_checkpoint(TRUNCATE)"));
    return written;
}

sqlite::Result<bool> give_back_some(sqlite::Connection& db) {
    const auto before = TRY(unused(db));
    if (before <= kept_for_more)
        return false;
    TRY(db.run(fmt::format("PRAGMA incremental_vacuum({})", at_once)));
    return TRY(unused(db)) < before; // false in a database that wasn't prepared
}

} // namespace velmo::free_room
