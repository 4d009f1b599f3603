#include "messenger/tests/files_test.h"

namespace velmo {
namespace {

/// Files of every size must arrive complete on every route.
struct FileRoadsTest : FilesTest, testing::WithParamInterface<std::size_t> {
    const Bytes content = content_of(GetParam());

    void expect_arrival(const std::string& file) {
        ASSERT_TRUE(becomes(ben, file, FileState::Saved));
        EXPECT_EQ(saved(ben, file), content);
        EXPECT_TRUE(keeps_nothing(ben));
        EXPECT_EQ(views::file(ada, file)->progress, 1);
    }
};
INSTANTIATE_TEST_SUITE_P(Sizes, FileRoadsTest,
                         testing::Values(0, 1, 2048, 2049, 262'144, 262'145, 5'000'000));

TEST_P(FileRoadsTest, OverTheServerWithTheSenderGone) {
    const auto file = leave_on_server(content);
    ada->stop();
    start(ben);
    expect_arrival(file);
}

TEST_P(FileRoadsTest, StraightFromOneToTheOther) {
    start_both();
    expect_arrival(send_file(ada, chat, content));
}

} // namespace
} // namespace velmo
