#include "core/verify.h"
#include "platform/file_io.h"
#include "platform/tests/temporary_folder.h"
#include "store/blocks.h"
#include "store/store.h"
#include "store/tests/child_process.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>

namespace velmo {
namespace {

using sqlite::Connection;

void write_to(const char* file, std::string_view text) {
    int descriptor = ::open(file, O_WRONLY);
    std::ignore = ::write(descriptor, text.data(), text.size());
    ::close(descriptor);
}

/// Mounts a drive of this size on a folder, visible only to this process. Needs no privileges where the
/// system allows user namespaces.
bool mount_small_drive(const std::filesystem::path& folder, int kilobytes) {
    auto user = fmt::format("0 {} 1", ::geteuid()), group = fmt::format("0 {} 1", ::getegid());
    if (::unshare(CLONE_NEWNS) != 0) {
        if (::unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0)
            return false;
        write_to("/proc/self/uid_map", user);
        write_to("/proc/self/setgroups", "deny"); // or the group can't be given
        write_to("/proc/self/gid_map", group);
    }
    ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr);
    return ::mount("tmpfs", folder.c_str(), "tmpfs", 0, fmt::format("size={}k", kilobytes).c_str()) == 0;
}

TEST(Disk, LosesNothingWhenItIsFull) {
    TemporaryFolder folder;
    run_in_child([&] {
        if (!mount_small_drive(folder.path(), 4096))
            GTEST_SKIP() << "no small drive to be had here";
        auto key = Secret<32>::random();
        auto file = folder.path() / "account" / "velmo.db";
        auto others = folder.path() / "others";
        ASSERT_TRUE(files::replace(others, Bytes(1'000'000)));
        auto store = Store::open(file, key).value();

        auto count = [](Connection& db) { return db.one<std::uint32_t>("SELECT count(*) FROM fileBlock"); };
        std::uint32_t stored = 0;
        auto put_next = [&] {
            return store->write(
                [&](Connection& db) { return blocks::put(db, "item", stored, Bytes(10'000, 1)); });
        };
        auto put = put_next();
        for (; put; put = put_next())
            ++stored;
        EXPECT_TRUE(put.error().disk_full()) << put.error().text();
        EXPECT_GT(stored, 50);
        EXPECT_EQ(store->read(count).value(), stored);

        // Leaves no space even for the files that SQLite keeps beside an open database.
        store.reset();
        int rest = ::open(others.c_str(), O_WRONLY | O_APPEND);
        while (::write(rest, "\0", 1) == 1) {
        }
        ::close(rest);
        auto closed = Store::open(file, key);
        EXPECT_TRUE(closed || closed.error().disk_full()) << closed.error().text();
        if (closed)
            closed->reset();

        std::filesystem::remove(others);
        store = Store::open(file, key).value();
        EXPECT_EQ(store->read(count).value(), stored);
        EXPECT_TRUE(put_next());
        EXPECT_EQ(
            store->read([](Connection& db) { return db.one<std::string>("PRAGMA integrity_check"); }).value(),
            "ok");
    });
}

TEST(Disk, SaysWhenAnAccountMayNotBeWritten) {
    TemporaryFolder folder;
    auto account = folder.path() / "account";
    auto key = Secret<32>::random();
    std::filesystem::create_directory(account);
    // Root can write everywhere, so this needs another user.
    constexpr uid_t nobody = 65534;
    if (::geteuid() == 0) {
        VERIFY(::chown(folder.path().c_str(), nobody, nobody) == 0);
        VERIFY(::chown(account.c_str(), nobody, nobody) == 0);
    }
    run_in_child([&] {
        if (::geteuid() == 0)
            VERIFY(::setuid(nobody) == 0);
        for (const char* state : {"new", "existing"}) {
            ::chmod(account.c_str(), 0500);
            auto store = Store::open(account / "velmo.db", key);
            EXPECT_FALSE(store) << state;
            EXPECT_TRUE(store.error().read_only()) << store.error().text();
            ::chmod(account.c_str(), 0700);
            EXPECT_TRUE(Store::open(account / "velmo.db", key)) << state;
        }
        // As if copied from a read-only drive.
        ::chmod((account / "velmo.db").c_str(), 0400);
        const auto store = Store::open(account / "velmo.db", key);
        ASSERT_FALSE(store) << "nothing that is written would be kept";
        EXPECT_TRUE(store.error().read_only()) << store.error().text();
    });
}

} // namespace
} // namespace velmo
