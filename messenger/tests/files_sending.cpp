#include "core/envelope.h"
#include "messenger/tests/files_test.h"
#include "messenger/transfers/content.h"

#include <sys/stat.h>

/// Files that the user sends, until their message has been sent.
namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct SendingFilesTest : FilesTest {
    static std::vector<std::string> kinds_of(const User& user) {
        return user.find<std::string>("SELECT type FROM message ORDER BY ts, id");
    }
    static std::optional<Envelope> queued(const User& user) {
        const auto envelopes = user.find<Bytes>("SELECT envelope FROM outbox WHERE msgId IS NOT NULL");
        return envelopes.empty() ? std::nullopt
                                 : std::optional(Envelope::from_json(envelopes.front()).value());
    }
};

/// Draws nothing, but pretends that it took a lot of work.
struct LargePictures : Desktop {
    Bytes small_picture(ByteView, int, int) override { return Bytes(3000, 1); }
    Bytes still_picture(ByteView, int) override { return {}; }
    Bytes moving_picture(ByteView, int) override { return {}; }
    void stay_awake(bool on) override {
        is_awake = on;
        ++changes;
    }
    std::atomic<bool> is_awake = false;
    std::atomic<int> changes = 0;
};

TEST_F(SendingFilesTest, AFileStandsInItsChatBeforeAnybodyCanHaveIt) {
    const auto content = content_of(3'000'000);
    ASSERT_TRUE(files::replace(folder.path() / "cat.jpg", content));
    auto sent = operations::send_file(ada, chat, {.content = folder.path() / "cat.jpg"});
    send(ada, "Look!");
    const auto message = std::move(sent).wait().value();

    const auto entry = views::message(ada, message).value();
    EXPECT_EQ(entry.status, MessageStatus::Queued);
    EXPECT_EQ(entry.file->name, "cat.jpg");
    EXPECT_EQ(entry.file->mime, "image/jpeg");
    EXPECT_EQ(entry.file->kind, FileKind::Image);
    EXPECT_EQ(entry.file->size, content.size());
    EXPECT_THAT(kinds_of(ada), ElementsAre("file", "text")) << "whatever is ready first";
    std::filesystem::remove(folder.path() / "cat.jpg");

    start(ada);
    start(ben);
    ASSERT_TRUE(becomes(ben, entry.file->id, FileState::Saved));
    EXPECT_EQ(saved(ben, entry.file->id), content);
    EXPECT_THAT(kinds_of(ben), ElementsAre("file", "text"));
}

TEST_F(SendingFilesTest, APictureThatCantBeDrawnGoesAsAFileWithAName) {
    struct NoPictures : LargePictures {
        Bytes small_picture(ByteView, int, int) override { return {}; }
    };
    ada.desktop = std::make_shared<NoPictures>();
    ada.open();
    const auto kind_of = [&](std::optional<FileKind> chosen) {
        const auto message =
            operations::send_file(ada, chat, {.content = Bytes(9), .name = "cat.heic", .kind = chosen})
                .wait();
        return views::message(ada, message.value())->file->kind;
    };
    EXPECT_EQ(kind_of({}), FileKind::File);
    EXPECT_EQ(kind_of(FileKind::Sticker), FileKind::Sticker);
}

TEST_F(SendingFilesTest, AReactionToAFileOnItsWayArrivesBehindIt) {
    start(ben);
    const auto file = send_file(ada, chat, content_of(3000));
    const auto message = views::file(ada, file)->message.value();
    ASSERT_TRUE(operations::react(ada, message, "👍", true).wait());
    start(ada);
    EXPECT_TRUE(eventually([&] { return ben.find<std::string>("SELECT emoji FROM reaction").size() == 1; }));
}

TEST_F(SendingFilesTest, RefusesFoldersPipesAndDevices) {
    const auto pipe = folder.path() / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    for (const auto& path :
         {folder.path() / "missing", folder.path(), pipe, std::filesystem::path("/dev/zero")})
        EXPECT_FALSE(operations::send_file(ada, chat, {.content = path}).wait()) << path;
    EXPECT_EQ(operations::send_file(ada, "d:nobody", {.content = Bytes(3)}).wait().error(),
              MessengerError::UnknownConversation);
    EXPECT_THAT(kinds_of(ada), IsEmpty());
    EXPECT_THAT(ada.find<std::string>("SELECT id FROM file"), IsEmpty());
}

TEST_F(SendingFilesTest, ALongCaptionLeavesNoRoomForPreviewAndContent) {
    ada.desktop = std::make_shared<LargePictures>();
    ada.open();
    server->hooks().refuse("send", 1'000'000, "rate"); // nothing is sent before the test has looked at it
    struct Case {
        std::size_t caption;
        bool preview, inside;
    };
    for (const auto& [caption, preview, inside] :
         {Case{10, true, false}, Case{1200, false, true}, Case{4000, false, false}}) {
        SCOPED_TRACE(caption);
        OutgoingFile file{.content = Bytes(preview ? 2049 : 2048), .name = "a.png"};
        file.message.text = std::string(caption, '"'); // each takes two bytes
        const auto message = operations::send_file(ada, chat, std::move(file)).wait().value();
        if (!inside)
            start(ada); // people who are online can fetch it
        ASSERT_TRUE(eventually([&] { return queued(ada).has_value(); }));
        const auto sent = queued(ada)->file.value();
        EXPECT_EQ(sent.thumb.has_value(), preview);
        EXPECT_EQ(sent.inline_content.has_value(), inside);
        EXPECT_TRUE(views::message(ada, message)->file->thumb) << "the sender keeps it";
        ada->stop();
        ASSERT_TRUE(operations::delete_message(ada, message).wait());
        ada->state()
            .store->write([](sqlite::Connection& db) { return db.run("DELETE FROM outbox"); })
            .value();
    }
}

/// A file that wasn't read to its end is looked for after the next start.
TEST_F(SendingFilesTest, OnlyWhatIsGoneOrHasChangedIsLost) {
    const auto path = [&](const char* name) { return folder.path() / name; };
    const std::array names{"kept", "changed", "removed"};
    for (const auto* name : names)
        ASSERT_TRUE(files::replace(path(name), content_of(80'000'000)));
    std::map<std::string, std::string> files;
    for (const auto* name : names) { // quickly, so that none of the last two is read to its end
        const auto message = operations::send_file(ada, chat, {.content = path(name)}).wait().value();
        files[name] = views::message(ada, message)->file->id;
    }
    ada.close();
    std::filesystem::remove(path("removed"));
    std::filesystem::last_write_time(path("changed"), std::filesystem::file_time_type::clock::now());
    ada.open();
    start(ada);
    start(ben);
    for (const auto* lost : {"changed", "removed"}) {
        ASSERT_TRUE(becomes(ada, files[lost], FileState::Failed));
        const auto message = views::message(ada, *views::file(ada, files[lost])->message);
        EXPECT_EQ(message->error, "interrupted");
        EXPECT_EQ(operations::fetch_file(ada, files[lost]).wait().error(), MessengerError::NotHere);
    }
    ASSERT_TRUE(becomes(ben, files["kept"], FileState::Saved));
    EXPECT_EQ(saved(ben, files["kept"]), content_of(80'000'000));
    EXPECT_TRUE(eventually([&] {
        return ada.find<int>("SELECT 1 FROM fileBlock WHERE file <> ? LIMIT 1", files["kept"]).empty();
    }));
}

TEST_F(SendingFilesTest, AForwardedFileIsCopiedAfterTheNextStart) {
    start_both();
    const auto original = send_file(ada, chat, content_of(80'000'000));
    ASSERT_TRUE(becomes(ada, original, FileState::Complete));
    const auto message = *views::file(ada, original)->message;
    ASSERT_EQ(operations::forward(ada, {message}, {chat}).wait()->sent, 1);
    ada.open();
    start(ada);
    EXPECT_TRUE(eventually(
        [&] { return ben.find<std::string>("SELECT id FROM file WHERE state = 'saved'").size() == 2; }));
}

TEST_F(SendingFilesTest, ADeletedFileLeavesItsRoomToTheDrive) {
    const auto pages = [&] { return ada.find<int>("PRAGMA page_count").front(); };
    ASSERT_TRUE(ada->state().store->write([](sqlite::Connection& db) {
        return db.run("WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 149) "
                      "INSERT INTO fileBlock(file, idx, data) SELECT 'deleted', i, zeroblob(262144) FROM n");
    }));
    ASSERT_GT(pages(), 9000);
    content::tidy(ada->state());
    EXPECT_TRUE(eventually([&] { return pages() < 4500; }));
}

/// Drawing all the small pictures would take longer than anybody waits.
TEST_F(SendingFilesTest, WhatWasSentRightBeforeTheEndIsThere) {
    struct SlowPictures : LargePictures {
        Bytes small_picture(ByteView, int, int) override {
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            return {};
        }
    };
    constexpr std::size_t sent = 30;
    ada.desktop = std::make_shared<SlowPictures>();
    ada.open();
    for (std::size_t i = 0; i < sent; ++i)
        std::ignore = operations::send_file(ada, chat, {.content = Bytes(3000), .name = "a.png"});
    ada.open();
    EXPECT_EQ(kinds_of(ada).size(), sent);
    EXPECT_THAT(ada.find<std::string>("SELECT id FROM file WHERE sha256 = ''"), IsEmpty()) << "not read in";
}

TEST_F(SendingFilesTest, TheComputerStaysAwakeWhileFilesMove) {
    const auto desktop = std::make_shared<LargePictures>();
    ada.desktop = desktop;
    ada.open();
    send_file(ada, chat, content_of(3000));
    EXPECT_TRUE(eventually([&] { return desktop->changes >= 2; }));
    ada.close();
    EXPECT_FALSE(desktop->is_awake);
}

TEST_F(SendingFilesTest, DeletingItsMessageEndsItsWay) {
    const auto file = send_file(ada, chat, content_of(20'000'000));
    const auto message = *views::file(ada, file)->message;
    ASSERT_TRUE(operations::delete_message(ada, message).wait());
    start(ada);
    start(ben);
    deliver(ada, "Never mind");
    EXPECT_TRUE(keeps_nothing(ada));
    EXPECT_THAT(kinds_of(ben), ElementsAre("text"));
}

} // namespace
} // namespace velmo
