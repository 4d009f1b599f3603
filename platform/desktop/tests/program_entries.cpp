#include "platform/desktop/program_entries.h"

#include "platform/desktop/tests/fake_desktop.h"
#include "platform/file_io.h"

#include <gtest/gtest.h>

#include <fstream>
#include <gio/gdesktopappinfo.h>

namespace velmo {

namespace fs = std::filesystem;

namespace {

/// A user with empty folders, and a program that records how it was started.
struct User {
    User() {
        ::setenv("XDG_DATA_HOME", (home.path() / "data").c_str(), 1);
        ::setenv("XDG_CONFIG_HOME", (home.path() / "settings").c_str(), 1);
        ::setenv("TMPDIR", (home.path() / "tmp").c_str(), 1);
        fs::create_directories(home.path() / "tmp");
        // A program started by the desktop doesn't know this test's folder otherwise.
        ::setenv("STARTED", started.c_str(), 1);
    }
    fs::path install(const fs::path& folder) const {
        fs::create_directories(home.path() / folder);
        const auto program = home.path() / folder / "velmo";
        std::ofstream(program) << "#!/bin/sh\necho \"started $*\" > \"$STARTED\"\n";
        fs::permissions(program, fs::perms::owner_all);
        return program;
    }
    std::string start(const fs::path& entry) const {
        fs::remove(started);
        auto* program = g_desktop_app_info_new_from_filename((home.path() / entry).c_str());
        if (!program)
            return "the desktop doesn't take it";
        EXPECT_TRUE(g_app_info_launch(G_APP_INFO(program), nullptr, nullptr, nullptr));
        g_object_unref(program);
        std::string line;
        FakeDesktop::wait_until([&] { return bool(std::getline(std::ifstream(started), line)); });
        return line;
    }

    TemporaryFolder home;
    fs::path started = home.path() / "started";
};

constexpr auto menu_entry = "data/applications/velmo.desktop";
constexpr auto login_item = "settings/autostart/velmo.desktop";

Bytes icon() { return {'<', 's', 'v', 'g', '/', '>'}; }

} // namespace

TEST(ProgramEntries, StartTheProgramFromAnyFolder) {
    const FakeDesktop desktop;
    const User user;
    for (const auto* folder : {"plain", "with blanks", "100% $HOME", R"(it's "quoted" `id`)", "größer; &"}) {
        const ProgramEntries entries(user.install(folder), icon());
        ASSERT_TRUE(entries.add());
        ASSERT_TRUE(entries.open_at_login(true));
        EXPECT_EQ(user.start(menu_entry), "started ") << folder;
        EXPECT_EQ(user.start(login_item), "started --background") << folder;
    }
}

TEST(ProgramEntries, FollowAProgramThatIsMovedAndCanBeRemoved) {
    const User user;
    const ProgramEntries old(user.install("old"), icon());
    const ProgramEntries moved(user.install("new"), icon());
    const auto content = [&](const char* file) {
        const auto read = files::read(user.home.path() / file);
        return read && *read ? std::string(text_of(**read)) : "";
    };
    ASSERT_TRUE(old.add());
    EXPECT_FALSE(old.opens_at_login());
    EXPECT_EQ(content(login_item), "") << "only the user turns it on";

    ASSERT_TRUE(old.open_at_login(true));
    ASSERT_TRUE(moved.add());
    EXPECT_TRUE(content(menu_entry).contains("/new/velmo"));
    EXPECT_TRUE(content(login_item).contains("/new/velmo"));

    std::ofstream(user.home.path() / login_item, std::ios::app) << "X-GNOME-Autostart-enabled=false\n";
    EXPECT_FALSE(old.opens_at_login());
    ASSERT_TRUE(old.add());
    EXPECT_TRUE(content(login_item).contains("/new/velmo")) << "turned off in the desktop's settings";

    EXPECT_TRUE(moved.remove());
    EXPECT_TRUE(moved.remove());
    EXPECT_EQ(content(menu_entry) + content(login_item), "");
}

TEST(ProgramEntries, RefuseAProgramInATemporaryFolder) {
    const User user;
    for (const auto* folder : {"tmp/unpacked", R"(back\slash)"}) {
        const auto added = ProgramEntries(user.install(folder), icon()).add();
        ASSERT_FALSE(added);
        EXPECT_TRUE(added.error().advice);
        EXPECT_TRUE(added.error().text.ends_with("first.")) << added.error().text;
    }
    EXPECT_FALSE(fs::exists(user.home.path() / menu_entry));
}

} // namespace velmo
