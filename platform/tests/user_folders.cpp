/*
 * Points the environment at a temporary folder and checks which downloads folder is read from
 * user-dirs.dirs there, and when the default in the home folder applies.
 */
#include "platform/user_folders.h"

#include "platform/file_io.h"
#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace velmo {

TEST(UserFolders, DownloadsAreWhereTheDesktopHasThem) {
    const TemporaryFolder folder;
    // Both are set, as the settings of whoever runs the test could otherwise decide the result.
    for (const auto* variable : {"HOME", "XDG_CONFIG_HOME"})
        ::setenv(variable, folder.path().c_str(), 1);
    const auto home = folder.path().string();
    EXPECT_EQ(user_downloads_folder(), home + "/Downloads");
    struct Case {
        std::string_view line;
        std::string folder;
    };
    for (const auto& [line, expected] : std::initializer_list<Case>{
             {R"(XDG_DOWNLOAD_DIR="$HOME/Herunter\"geladen")", home + "/Herunter\"geladen"},
             {R"(  XDG_DOWNLOAD_DIR="/data/in" # here)", "/data/in"},
             {R"(XDG_DOWNLOAD_DIR="relative")", home + "/Downloads"},
             {R"(#XDG_DOWNLOAD_DIR="/no")", home + "/Downloads"},
             {R"(XDG_MUSIC_DIR="/no")", home + "/Downloads"},
         }) {
        // Each case replaces the whole file, so no line of an earlier case counts.
        ASSERT_TRUE(files::replace(folder.path() / "user-dirs.dirs", bytes_of(line)));
        EXPECT_EQ(user_downloads_folder(), expected) << line;
    }
}

} // namespace velmo
