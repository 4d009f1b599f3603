#include "store/store_error.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <cerrno>

namespace velmo {
namespace {

TEST(StoreError, SaysWhatIsWrongByCodeAndByText) {
    const struct {
        StoreError error;
        bool disk_full, read_only;
        std::string text;
    } cases[] = {
        {sqlite::Error(SQLITE_FULL, "database or disk is full"), true, false,
         "database: database or disk is full"},
        {sqlite::Error(SQLITE_IOERR_SHMSIZE, "disk I/O error", ENOSPC), true, false,
         "database: disk I/O error"},
        {sqlite::Error(SQLITE_READONLY_DIRECTORY, "read-only"), false, true, "database: read-only"},
        {sqlite::Error(SQLITE_BUSY, "database is locked"), false, false, "database: database is locked"},
        {FileError("write", "a/velmo.key", ENOSPC), true, false,
         "can't write velmo.key: No space left on device"},
        {FileError("write", "a/velmo.key", EROFS), false, true,
         "can't write velmo.key: Read-only file system"},
        {StoreError::Key(StoreError::Key::Problem::NoKeyring, "no keyring"), false, false, "key: no keyring"},
        {StoreError::WrongKey(), false, false, "the database can't be opened with this key"},
        {StoreError::Locked(), false, false, "locked with a PIN"},
    };
    for (const auto& [error, disk_full, read_only, text] : cases) {
        EXPECT_EQ(error.text(), text);
        EXPECT_EQ(error.disk_full(), disk_full) << text;
        EXPECT_EQ(error.read_only(), read_only) << text;
    }
}

} // namespace
} // namespace velmo
