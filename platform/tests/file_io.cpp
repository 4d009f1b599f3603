#include "platform/file_io.h"

#include "platform/tests/disk_faults.h"
#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <sys/stat.h>

namespace velmo {

namespace fs = std::filesystem;
using disk_faults::Fault;

namespace {

std::string content(const fs::path& path) {
    auto bytes = files::read(path);
    return bytes && *bytes ? std::string(text_of(**bytes)) : "(none)";
}

std::size_t entries(const fs::path& folder) {
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder), {}));
}

mode_t mode(const fs::path& path) {
    struct stat found{};
    return ::stat(path.c_str(), &found) == 0 ? found.st_mode & 0777 : 0;
}

} // namespace

TEST(Files, OnlyTheirOwnerCanReadThem) {
    TemporaryFolder folder;
    auto nested = folder.path() / "a" / "b";
    ASSERT_TRUE(files::create_private_folder(nested));
    ASSERT_TRUE(files::create_private_folder(nested)); // an existing one is fine
    ASSERT_TRUE(files::replace(nested / "file", bytes_of("content")));

    EXPECT_EQ(mode(folder.path() / "a"), 0700U);
    EXPECT_EQ(mode(nested), 0700U);
    EXPECT_EQ(mode(nested / "file"), 0600U);
    EXPECT_EQ(content(nested / "file"), "content");
    EXPECT_FALSE(files::create_private_folder(nested / "file"));
}

TEST(Files, AFileIsReplacedWholeOrNotAtAll) {
    TemporaryFolder folder;
    auto file = folder.path() / "settings";
    ASSERT_TRUE(files::replace(file, bytes_of("old")));

    bool reached = true;
    for (int step = 0; reached; ++step) {
        disk_faults::arrange(Fault::Once, step, ENOSPC);
        auto replaced = files::replace(file, bytes_of("new"));
        reached = disk_faults::clear();

        EXPECT_EQ(replaced.has_value(), !reached);
        if (!replaced) {
            EXPECT_EQ(replaced.error().number, ENOSPC);
            EXPECT_TRUE(replaced.error().text().ends_with("settings: No space left on device"));
        }
        EXPECT_TRUE(content(file) == "old" || content(file) == "new");
        EXPECT_EQ(entries(folder.path()), 1U) << "something was left behind at step " << step;
    }
    EXPECT_EQ(content(file), "new");
}

TEST(Files, RemovingAFileLeavesNoTraceOfIt) {
    TemporaryFolder folder;
    auto file = folder.path() / "secret.key";
    ASSERT_TRUE(files::replace(file, bytes_of("old")));
    ASSERT_TRUE(files::replace(folder.path() / "secret.key2", bytes_of("another file")));
    EXPECT_EXIT(
        {
            disk_faults::arrange(Fault::Death, 2); // written and flushed, but not moved into place
            std::ignore = files::replace(file, bytes_of("new"));
        },
        testing::KilledBySignal(SIGKILL), "");
    ASSERT_EQ(entries(folder.path()), 3U);

    ASSERT_TRUE(files::remove(file));
    EXPECT_EQ(entries(folder.path()), 1U);
    EXPECT_EQ(content(folder.path() / "secret.key2"), "another file");
    EXPECT_TRUE(files::remove(file)); // it stays removed
}

TEST(Files, ALongNameCanBeReplaced) {
    TemporaryFolder folder;
    auto file = folder.path() / std::string(255, 'x');
    EXPECT_TRUE(files::replace(file, bytes_of("content")));
    EXPECT_EQ(content(file), "content");
}

TEST(Files, ANewNameIsNeverTakenFromAnotherFile) {
    const TemporaryFolder folder;
    const auto taken = folder.path() / "taken";
    const auto free = folder.path() / "free";
    ASSERT_TRUE(files::replace(taken, bytes_of("old")));
    {
        auto file = FileReplacement::create(taken).value();
        ASSERT_TRUE(file.write(bytes_of("new")));
        EXPECT_FALSE(file.finish_as_new(taken).value());
        EXPECT_TRUE(file.finish_as_new(free).value());
    }
    EXPECT_EQ(text_of(*files::read(taken).value()), "old");
    EXPECT_EQ(text_of(*files::read(free).value()), "new");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
}

} // namespace velmo
