#include "messenger/tests/files_test.h"
#include "messenger/transfers/folders.h"

#include <sys/stat.h>

/// Saving received files in a folder, and copies that the user makes.
namespace velmo {
namespace {

namespace fs = std::filesystem;

struct SavingFilesTest : FilesTest {
    const fs::path downloads = ben.folder() / "Downloads";

    SavingFilesTest() {
        call(ben, ben, "Ben");
        call(ben, ada, "Ada");
        start_both();
    }

    /// Sets the name of a person in the user's account.
    static void call(const User& user, const User& person, const std::string& name) {
        const auto named = user->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            if (&user == &person)
                return Store::set_meta(db, "name", bytes_of(name));
            TRY(db.run("UPDATE contact SET name = ? WHERE account = ?", name, person.account()));
            return {};
        });
        ASSERT_TRUE(named);
    }
    fs::path path_of(const std::string& file) const {
        return views::file(ben, file)->saved_as->lexically_relative(downloads);
    }
    /// Ada sends a small file, which Ben's program saves.
    std::string receive(std::string name = "cat.txt") {
        const auto file = send_file(ada, chat, content_of(100), std::move(name));
        EXPECT_TRUE(becomes(ben, file, FileState::Saved));
        return file;
    }
};

TEST_F(SavingFilesTest, SendersCantChooseWhereTheirFilesAreSaved) {
    struct Case {
        std::string sent, path;
    };
    for (const auto& [sent, path] : std::initializer_list<Case>{
             {"photo.jpg", "velmo-Ben/Ada/photo.jpg"},
             {"photo.jpg", "velmo-Ben/Ada/photo 1.jpg"},
             {"photo.jpg", "velmo-Ben/Ada/photo 2.jpg"},
             {"../../.bashrc", "velmo-Ben/Ada/bashrc"},
             {R"(C:\x\run:me.exe)", "velmo-Ben/Ada/run-me.exe"},
             {"/", "velmo-Ben/Ada/file"},
         }) {
        const auto file = receive(sent);
        EXPECT_EQ(path_of(file), path);
        struct stat found{};
        ASSERT_EQ(::stat((downloads / path).c_str(), &found), 0);
        EXPECT_EQ(found.st_mode & 0777, 0600U) << path;
    }
}

TEST_F(SavingFilesTest, FoldersFollowNamesAndTheirFilesStayFound) {
    const auto first = receive();
    call(ben, ada, "Ada/Lovelace");
    call(ben, ben, "Benjamin");
    const auto second = receive();
    EXPECT_EQ(path_of(first), "velmo-Benjamin/Ada-Lovelace/cat.txt");
    EXPECT_EQ(path_of(second), "velmo-Benjamin/Ada-Lovelace/cat 1.txt");
    EXPECT_EQ(saved(ben, first), content_of(100));
    EXPECT_FALSE(fs::exists(downloads / "velmo-Ben"));

    // Two people with the same name must not share a folder.
    User cleo(server->url());
    introduce(ben, cleo);
    call(ben, cleo, "ada/lovelace");
    start(cleo);
    const auto theirs = send_file(cleo, cleo->state().direct_conversation(ben.account()), content_of(100));
    ASSERT_TRUE(becomes(ben, theirs, FileState::Saved));
    EXPECT_EQ(path_of(theirs), "velmo-Benjamin/ada-lovelace 2/cat.bin");
}

TEST_F(SavingFilesTest, TheSecretAccountMovesNoFilesOfTheMainOne) {
    const auto file = receive();
    User other(server->url());
    introduce(other, ada);
    call(other, other, "Ben");
    call(other, ada, "Ada");
    other.close();
    const auto secret =
        Messenger::open(other.open_store(), server->url(), Messenger::Profile::Secret).value();
    operations::use_downloads_folder(*secret, downloads);
    EXPECT_EQ(operations::folder_of(*secret, ada.account()).wait().value(), downloads / "velmo-Ben/Ada");
    for (const auto* change : {"UPDATE contact SET name = 'Adele'",
                               "UPDATE meta SET value = CAST('Bea' AS BLOB) WHERE key = 'name'"}) {
        ASSERT_TRUE(secret->state().store->write([&](sqlite::Connection& db) { return db.execute(change); }));
        ASSERT_TRUE(operations::folder_of(*secret, ada.account()).wait());
        EXPECT_EQ(saved(ben, file), content_of(100)) << change;
    }
    EXPECT_TRUE(fs::exists(downloads / "velmo-Bea/Adele"));
}

TEST_F(SavingFilesTest, TheUserDecidesWhoseFilesAreSaved) {
    ASSERT_TRUE(operations::set_saves_files(ben, false).wait());
    auto file = send_file(ada, chat, content_of(100));
    ASSERT_TRUE(becomes(ben, file, FileState::Complete));
    ASSERT_TRUE(operations::set_saves_files_of(ben, ada.account(), true).wait());
    receive();
    EXPECT_EQ(views::file(ben, file)->file.state, FileState::Complete) << "only what comes from now on";
    EXPECT_FALSE(fs::exists(downloads / "velmo-Ben/Ada/cat.bin"));
}

TEST_F(SavingFilesTest, WhatDisappearsIsntSavedByItself) {
    ASSERT_TRUE(ben->state().store->write(
        [](sqlite::Connection& db) { return db.run("UPDATE conversation SET timer = 3600"); }));
    const auto file = send_file(ada, chat, content_of(100));
    ASSERT_TRUE(becomes(ben, file, FileState::Complete));
    EXPECT_FALSE(fs::exists(downloads / "velmo-Ben/Ada"));
    EXPECT_TRUE(operations::export_file(ben, file).wait()) << "unless the user asks for it";
}

TEST_F(SavingFilesTest, AMissingCopyCanBeFetchedOrFoundAgain) {
    const auto file = receive();
    const auto copy = fs::path(*views::file(ben, file)->saved_as);
    const auto is_missed = [&] {
        return operations::export_file(ben, file).wait().error() == MessengerError::NotHere &&
               views::file(ben, file)->file.state == FileState::Remote;
    };
    // The drive was unplugged, and the sender can't be reached.
    fs::rename(copy, downloads / "elsewhere");
    EXPECT_TRUE(is_missed());
    ada->stop();
    fs::rename(downloads / "elsewhere", copy);
    ASSERT_TRUE(eventually([&] { // it may still be tidying up after the saving
        return operations::fetch_file(ben, file).wait() &&
               views::file(ben, file)->file.state == FileState::Saved;
    }));
    EXPECT_EQ(saved(ben, file), content_of(100));

    // The user deleted the copy, and now wants to forward the file.
    fs::remove(copy);
    EXPECT_EQ(operations::forward(ben, {*views::file(ben, file)->message}, {chat}).wait()->failed, 1U);
    EXPECT_EQ(views::file(ben, file)->file.state, FileState::Remote);
    start(ada);
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    EXPECT_EQ(saved(ben, file), content_of(100));
}

TEST_F(SavingFilesTest, CopiesAreWholeAndNeverTheLastOne) {
    const auto file = receive();
    const auto own = fs::path(*views::file(ben, file)->saved_as);
    const auto content = content_of(100);

    ASSERT_TRUE(operations::save_file_as(ben, file, own).wait());
    EXPECT_EQ(files::read(own).value(), content) << "onto itself";
    ASSERT_TRUE(files::replace(downloads / "other", Bytes(5000)));
    ASSERT_TRUE(operations::save_file_as(ben, file, downloads / "other").wait());
    EXPECT_EQ(files::read(downloads / "other").value(), content);
    EXPECT_FALSE(operations::save_file_as(ben, file, downloads / "no such folder" / "x").wait());
    EXPECT_EQ(operations::export_file(ben, file, downloads).wait().value(), downloads / "cat.txt");
    EXPECT_EQ(operations::export_file(ben, file).wait().value(), own.parent_path() / "cat 1.txt");

    // Nothing inside this path can be looked up.
    auto deep = downloads;
    while (deep.native().size() < 3900)
        deep /= std::string(100, 'd');
    deep /= std::string(4090 - deep.native().size() - 1, 'd');
    EXPECT_EQ(operations::export_file(ben, file, deep).wait().error().kind(), MessengerError::Store);

    fs::remove(own);
    EXPECT_EQ(operations::export_file(ben, file).wait().error(), MessengerError::NotHere);
    EXPECT_EQ(views::file_content(ben, file).wait().error(), MessengerError::NotHere);
}

TEST_F(SavingFilesTest, AnOwnFileGetsACopyBeforeAnyOtherWasSaved) {
    const auto file = send_file(ben, chat, content_of(100));
    ASSERT_TRUE(becomes(ben, file, FileState::Complete));
    EXPECT_EQ(operations::export_file(ben, file).wait().value(), downloads / "velmo-Ben/cat.bin");
}

TEST_F(SavingFilesTest, AnInterruptedFileIsSavedOnce) {
    const auto file = receive();
    const auto path = fs::path(*views::file(ben, file)->saved_as);
    ASSERT_TRUE(keeps_nothing(ben));
    // As if the program had ended after the file appeared in its folder, but before that was noted.
    const auto content = content_of(100);
    ben->state()
        .store
        ->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(db.run("INSERT INTO fileBlock(file, idx, data) VALUES (?, 0, ?)", file, content));
            TRY(db.run("UPDATE file SET state = 'complete' WHERE id = ?", file));
            return {};
        })
        .value();
    ben.open();
    save_beside_data(ben);
    start(ben);
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    EXPECT_EQ(views::file(ben, file)->saved_as, path);
    EXPECT_TRUE(keeps_nothing(ben));
    EXPECT_EQ(std::distance(fs::directory_iterator(path.parent_path()), {}), 1);
}

} // namespace
} // namespace velmo
