#include "platform/tests/temporary_folder.h"
#include "store/blocks.h"
#include "store/rows.h"
#include "store/store.h"
#include "store/tests/child_process.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <random>
#include <sys/mman.h>
#include <thread>

namespace velmo {
namespace {

using sqlite::Connection;
using sqlite::Result;

/// One transaction that touches many pages of several tables. Each table records which transaction wrote it
/// last.
Result<void> write_transaction(Connection& db, int number) {
    auto text = std::to_string(number);
    for (int i = 0; i < 5; ++i) {
        MessageRow message{.id = std::to_string(i),
                           .conv = "c",
                           .author = "",
                           .type = MessageKind::Text,
                           .status = MessageStatus::Seen};
        message.text = text;
        TRY(message.upsert(db));
    }
    TRY(blocks::insert(db, "file", Bytes(30'000, static_cast<std::uint8_t>(number))));
    TRY((TombstoneRow{.id = text, .conv = "c", .author = ""}.insert(db)));
    return Store::set_meta(db, "last", bytes_of(text));
}

/// The newest transaction in the database, after checking that everything it wrote is there.
Result<int> last_transaction(Connection& db) {
    auto meta = TRY(Store::get_meta(db, "last"));
    int last = meta ? std::stoi(std::string(text_of(*meta))) : 0;
    EXPECT_EQ(TRY(db.one<int>("SELECT count(*) FROM message WHERE text = ?", std::to_string(last))),
              last ? 5 : 0);
    EXPECT_EQ(TRY(db.one<int>("SELECT count(*) FROM tombstone")), last);
    if (last) {
        auto block = TRY(db.one<Bytes>("SELECT data FROM fileBlock"));
        EXPECT_EQ(block, Bytes(30'000, static_cast<std::uint8_t>(last)));
    }
    EXPECT_EQ(TRY(db.one<std::string>("PRAGMA integrity_check")), "ok");
    return last;
}

TEST(Kill, LosesNothingThatWasCommitted) {
    TemporaryFolder folder;
    auto file = folder.path() / "velmo.db";
    auto key = Secret<32>::random();
    // Shared with the writers: the last transaction that `write` reported as committed.
    void* page = ::mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    auto& reported = *new (page) std::atomic<int>(0);

    std::mt19937 random(std::random_device{}());
    auto sleep = [](int microseconds) {
        std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
    };
    int last = 0;
    for (int kill = 0; kill < 200 && !HasFailure(); ++kill) {
        pid_t writer = start_child([&] {
            auto store = Store::open(file, key).value();
            for (int next = last + 1;; ++next) {
                store->write([&](Connection& db) { return write_transaction(db, next); }).value();
                reported = next;
            }
        });
        // One process in four is killed while opening the database, the others while writing.
        if (kill % 4 == 0)
            sleep(random() % 10'000);
        else
            for (int patience = 0; reported == last && patience < 50'000; ++patience)
                sleep(100);
        sleep(random() % 10'000);
        ::kill(writer, SIGKILL);
        int status = 0;
        ::waitpid(writer, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL) << "it ended by itself";

        auto store = Store::open(file, key);
        ASSERT_TRUE(store) << store.error().text();
        last = (*store)->read(last_transaction).value();
        // A transaction that was committed just before the kill, but not yet reported, may be there too.
        EXPECT_TRUE(last == reported || last == reported + 1) << last << " after " << reported;
        reported = last;
    }
    EXPECT_GT(last, 150);
    ::munmap(page, sizeof(int));
}

} // namespace
} // namespace velmo
