#include "messenger/tests/files_test.h"
#include "messenger/tests/group_test.h"

/// Received files on their way here, with all that can come between.
namespace velmo {
namespace {

struct FetchingFilesTest : FilesTest {
    std::filesystem::path copies() const { return folder.path() / "blobs"; }
};

TEST_F(FetchingFilesTest, WhatTheServerLostComesFromItsSender) {
    const auto content = content_of(600'000);
    const auto file = leave_on_server(content);
    forget_copies(folder);
    start(ben);
    ASSERT_TRUE(becomes(ben, file, FileState::Saved));
    EXPECT_EQ(saved(ben, file), content);
}

TEST_F(FetchingFilesTest, WhatIsntTheFileIsntKept) {
    const auto file = leave_on_server(content_of(600'000));
    for (const auto& copy : std::filesystem::directory_iterator(copies()))
        ASSERT_TRUE(files::replace(copy.path(), Bytes(std::filesystem::file_size(copy.path()))));
    ada->stop();
    start(ben);
    ASSERT_TRUE(becomes(ben, file, FileState::Failed));
    EXPECT_EQ(views::file(ben, file)->progress, 0);
}

struct GroupFilesTest : GroupTest, FileTools {};

TEST_F(GroupFilesTest, AnyMemberGivesAFileAlsoOutOfAFolder) {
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

} // namespace
} // namespace velmo
