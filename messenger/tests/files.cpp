#include "messenger/tests/files_test.h"

namespace velmo {
namespace {

using testing::ElementsAre;

constexpr std::size_t sizes[] = {0, 1, 2048, 2049, 262'144, 262'145, 5'000'000};

/// A file of every size arrives whole, on each of the three roads.
struct FileRoadsTest : FilesTest, testing::WithParamInterface<std::size_t> {
    const Bytes content = content_of(GetParam());

    void expect_arrival(const std::string& file) {
        ASSERT_TRUE(becomes(ben, file, "saved"));
        EXPECT_EQ(saved(ben, file), content);
        EXPECT_TRUE(keeps_nothing(ben));
        EXPECT_EQ(views::file(ada, file)->progress, 1);
    }
};
INSTANTIATE_TEST_SUITE_P(Sizes, FileRoadsTest, testing::ValuesIn(sizes));

TEST_P(FileRoadsTest, OverTheServerWithTheSenderGone) {
    start(ada);
    const auto file = send_file(ada, content);
    ASSERT_TRUE(becomes(ada, file, "complete"));
    ASSERT_TRUE(eventually([&] { return waiting_of(ada).empty(); }));
    ada->stop();
    start(ben);
    expect_arrival(file);
}

TEST_P(FileRoadsTest, StraightFromOneToTheOther) {
    start(ada);
    start(ben);
    ASSERT_TRUE(eventually([&] { return views::is_online(ada, ben.account()); }));
    const auto file = send_file(ada, content);
    expect_arrival(file);
}

} // namespace
} // namespace velmo
