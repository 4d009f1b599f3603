#include "messenger/stickers/gifs.h"
#include "messenger/storage_limit.h"
#include "messenger/tests/files_test.h"
#include "messenger/tests/group_test.h"
#include "messenger/transfers/fetching.h"
#include "messenger/transfers/transfers.h"

/// Fetching received files, with everything that can get in the way.
namespace velmo {
namespace {

struct FetchingFilesTest : FilesTest {
    std::filesystem::path copies() const { return folder.path() / "blobs"; }
    /// Whether nothing is working on the file any more.
    static bool is_at_rest(const User& user, const std::string& file) {
        return eventually([&] { return user->state().transfers.claim(file).has_value(); });
    }
    static void run(const User& user, const std::string& sql) {
        ASSERT_TRUE(user->state().store->write([&](sqlite::Connection& db) { return db.execute(sql); }));
    }
};

TEST_F(FetchingFilesTest, WhatTheServerLostComesFromItsSender) {
    const auto content = content_of(600'000);
    const auto file = leave_on_server(content);
    forget_copies(folder);
    start(ben);
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    EXPECT_EQ(saved(ben, file), content);
}

TEST_F(FetchingFilesTest, ItsSenderHearsThatItArrivedWhenTheyAreBack) {
    const auto file = leave_on_server(content_of(600'000));
    ada->stop();
    start(ben);
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    start(ada);
    EXPECT_EQ(ada.expect<events::RecipientProgress>().recipient, ben.account());
    EXPECT_EQ(views::file_recipients(ada, file)->front().state, FileRecipient::State::HasIt);
}

/// A picture that somebody has saved before is there without being fetched.
TEST_F(FetchingFilesTest, ItsSenderHearsThatItWasThereAlready) {
    Bytes gif{'G', 'I', 'F', '8', '9', 'a', 4, 0, 3, 0, 0, 0, 0, 0x2c, 0, 0, 0, 0, 4, 0, 3, 0, 0, 2, 1, 1, 0};
    gif.resize(3000);
    ASSERT_TRUE(
        ben->state().store->write([&](sqlite::Connection& db) { return gifs::save(db, gif); }).value());
    start_both();
    const OutgoingFile sent{.content = gif, .name = "cat.gif", .kind = FileKind::Image, .thumb = Bytes()};
    const auto message = operations::send_file(ada, chat, sent).wait();
    const auto file = views::message(ada, message.value())->file->id;
    EXPECT_TRUE(eventually(
        [&] { return views::file_recipients(ada, file)->front().state == FileRecipient::State::HasIt; }));
}

TEST_F(FetchingFilesTest, DiscardsContentWithAWrongChecksum) {
    const auto file = leave_on_server(content_of(600'000));
    for (const auto& copy : std::filesystem::directory_iterator(copies()))
        ASSERT_TRUE(files::replace(copy.path(), Bytes(std::filesystem::file_size(copy.path()))));
    ada->stop();
    start(ben);
    ASSERT_TRUE(becomes(ben, file, FileState::Failed));
    EXPECT_EQ(views::file(ben, file)->progress, 0);
}

TEST_F(FetchingFilesTest, OnlyMissingBlocksAreFetched) {
    const auto content = content_of(600'000);
    const auto file = leave_on_server(content);
    start(ben);
    ASSERT_TRUE(becomes(ben, file, FileState::Saved) && is_at_rest(ben, file));

    // The same again, with a stored block that is corrupt.
    run(ben, "UPDATE file SET state = 'failed', savedRef = NULL");
    run(ben, "INSERT INTO fileBlock(file, idx, data) SELECT id, 1, zeroblob(262144) FROM file");
    ASSERT_TRUE(operations::fetch_file(ben, file).wait());
    ben.expect<events::FileProgress>([](const auto& event) { return event.fraction > 0.3; });
    ASSERT_TRUE(becomes(ben, file, FileState::Failed));
    ASSERT_TRUE(becomes(ben, file, FileState::Saved)) << "the next attempt starts with nothing";
    EXPECT_EQ(saved(ben, file), content);
}

TEST_F(FetchingFilesTest, FailsAtOnceIfTheDiskHasNoRoom) {
    start_both();
    const auto file = send_file(ada, chat, content_of(3000));
    ASSERT_TRUE(becomes(ben, file, FileState::Saved) && is_at_rest(ben, file));
    run(ben, "UPDATE file SET state = 'remote', savedRef = NULL, size = 1099511627776");
    ASSERT_TRUE(operations::fetch_file(ben, file).wait());
    EXPECT_EQ(ben.expect<events::FileFailed>().reason, "disk_full");
    EXPECT_EQ(views::file(ben, file)->file.error, "disk_full");
}

TEST_F(FetchingFilesTest, GoesOnOnceTheDiskHasRoomAgain) {
    start_both();
    ASSERT_TRUE(operations::limit_storage(ben, 100'000).wait());
    const auto content = content_of(3'000'000);
    const auto file = send_file(ada, chat, content);
    ASSERT_TRUE(becomes(ben, file, FileState::Failed));
    EXPECT_EQ(views::file(ben, file)->file.error, "disk_full");
    ASSERT_TRUE(operations::limit_storage(ben, {}).wait());
    ASSERT_TRUE(operations::fetch_file(ben, file).wait());
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    EXPECT_EQ(saved(ben, file), content);
}

TEST_F(FetchingFilesTest, LargeFilesWaitForAClickWhereAnybodyMaySendThem) {
    struct Case {
        FileKind kind;
        std::int64_t size;
        bool known, fetched;
    };
    const auto wanted = [&](const Case& test) {
        const FileRow file{.id = "f",
                           .name = {},
                           .mime = {},
                           .size = test.size,
                           .kind = test.kind,
                           .sha256 = {},
                           .state = {}};
        return ben->state()
            .store
            ->read([&](sqlite::Connection& db) {
                return fetching::is_wanted_at_once(db, file, test.known ? ada.account() : "a stranger");
            })
            .value();
    };
    constexpr std::int64_t small = 20LL << 20;
    for (const auto& test : std::initializer_list<Case>{{FileKind::File, small, false, true},
                                                        {FileKind::File, small + 1, false, false},
                                                        {FileKind::File, small + 1, true, true},
                                                        {FileKind::Voice, small + 1, false, true},
                                                        {FileKind::Voice, 200'000'001, true, false},
                                                        {FileKind::Round, 200'000'001, true, false}})
        EXPECT_EQ(wanted(test), test.fetched) << word_of(test.kind) << ' ' << test.size;
}

struct GroupFilesTest : GroupTest, FileTools {};

TEST_F(GroupFilesTest, MembersServeFilesThatTheySaved) {
    for (auto* user : {&ada, &ben, &cleo})
        save_beside_data(*user);
    start_all();
    const auto group = form_group({&ben, &cleo});
    cleo->stop();
    const auto content = content_of(600'000);
    const auto file = send_file(ada, group, content);
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    ASSERT_TRUE(becomes(ada, file, FileState::Complete));
    ASSERT_TRUE(eventually([&] { return ada.find<int>("SELECT 1 FROM outbox").empty(); }));
    ada->stop();
    forget_copies(folder);
    start(cleo);
    ASSERT_TRUE(becomes(cleo, file, FileState::Saved));
    EXPECT_EQ(saved(cleo, file), content);
}

TEST_F(GroupFilesTest, NothingStaysOfAFileWhoseDeletionComesWithTheHistory) {
    for (auto* user : {&ada, &ben})
        save_beside_data(*user);
    start(ada);
    start(ben);
    const auto group = form_group({&ben});
    ASSERT_TRUE(operations::set_saves_files(ben, false).wait());
    const auto file = send_file(ada, group, content_of(100));
    ASSERT_TRUE(becomes(ben, file, FileState::Complete));
    ben->stop();
    ada->stop();
    ASSERT_TRUE(operations::delete_for_everyone(ada, ada.find<std::string>("SELECT msg FROM file")).wait());
    run(ada, "DELETE FROM outbox");
    start(ada);
    start(ben);
    ASSERT_TRUE(eventually([&] { return !views::file(ben, file); }));
    EXPECT_TRUE(keeps_nothing(ben));
}

/// The link sends sixty frames a second, in order.
TEST_F(GroupFilesTest, AskingForManyLostFilesKeepsNobodyFromWriting) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    run(ada,
        "WITH RECURSIVE count(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM count WHERE n < 1000) "
        "INSERT INTO message(id, conv, author, ts, type, fileId, status) "
        "SELECT 'm' || n, ?, 'somebody who has left', 1, 'file', 'f' || n, 'history' FROM count",
        group);
    run(ada, "INSERT INTO file(id, msg, name, mime, size, kind, sha256, state) "
             "SELECT fileId, id, 'cat.jpg', 'image/jpeg', 9, 'image', '', 'remote' FROM message WHERE type = "
             "'file'");
    fetching::go_on(ada->state());
    std::this_thread::sleep_for(std::chrono::seconds(1));
    const auto begin = std::chrono::steady_clock::now();
    write(ada, group, "still here");
    EXPECT_TRUE(eventually([&] { return texts_of(ben, group) == std::vector<std::string>{"still here"}; }));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(10));
}

TEST_F(GroupFilesTest, TheServerGetsNoCopyForThoseWhomTheSenderHasBlocked) {
    save_beside_data(ben);
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(eventually([&] { return ada->state().presence.is_online(ben.account()); }));
    ASSERT_TRUE(operations::block(ada, cleo.account()).wait());
    ASSERT_TRUE(becomes(ben, send_file(ada, group, content_of(600'000)), FileState::Saved));
    EXPECT_EQ(ben.find<int>("SELECT 1 FROM file WHERE blob IS NOT NULL").size(), 0);
}

} // namespace
} // namespace velmo
