#include "app/settings/this_pc.h"

#include "app/tests/stage.h"
#include "platform/tests/temporary_folder.h"

#include <fstream>
#include <gmock/gmock.h>

namespace velmo {

using testing::HasSubstr;

namespace {

/// A user whose folders are empty. `said` is the last thing that velmo told them.
struct ThisPcTest : testing::Test {
    TemporaryFolder home;
    Settings settings{home.path()};
    std::optional<ThisPc> pc;
    QString said;

    void SetUp() override {
        ::setenv("XDG_DATA_HOME", (home.path() / "data").c_str(), 1);
        ::setenv("XDG_CONFIG_HOME", (home.path() / "settings").c_str(), 1);
        use("/opt/velmo/velmo");
    }
    void use(const char* program, bool scripted = false) {
        pc.emplace(settings, home.path() / "a folder", "wss://velmo.example/ws",
                   ProgramEntries(program, Bytes()), scripted);
        QObject::connect(&*pc, &ThisPc::noticed, [this](const QString& text) { said = text; });
    }
    QString hear() {
        while (said.isEmpty())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
        return std::exchange(said, {});
    }
    bool has(const char* file) const { return std::filesystem::exists(home.path() / file); }
};

constexpr auto menu_entry = "data/applications/velmo.desktop";
constexpr auto login_item = "settings/autostart/velmo.desktop";

} // namespace

TEST_F(ThisPcTest, VelmoCanBeRemovedFromTheMenuAndAddedAgain) {
    pc->addToMenu();
    EXPECT_EQ(hear(), "velmo is in the app menu again.");
    pc->setOpensAtLogin(true);
    while (!pc->opens_at_login())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
    EXPECT_TRUE(has(menu_entry) && has(login_item));

    pc->removeFromMenu();
    EXPECT_TRUE(hear().startsWith("velmo is out of the app menu"));
    EXPECT_FALSE(has(menu_entry) || has(login_item) || pc->in_menu() || pc->opens_at_login());
    pc->refresh_menu();
    pc->setOpensAtLogin(true);
    EXPECT_EQ(hear(), "Add velmo to the app menu first.");
    EXPECT_FALSE(has(menu_entry) || has(login_item));
}

TEST_F(ThisPcTest, SaysWhatTheUserCanDo) {
    settings.change([](Prefs& prefs) { prefs.off_this_pc = true; });
    const auto temporary = std::filesystem::temp_directory_path();
    use((temporary / "unpacked/velmo").c_str());
    pc->addToMenu();
    EXPECT_THAT(hear().toStdString(), HasSubstr(temporary.native() + ". Move it to another folder first."));
    EXPECT_FALSE(pc->in_menu());
}

TEST_F(ThisPcTest, StartsTheSelfTestAsAProgramOfItsOwn) {
    const auto program = home.path() / "velmo", said_by_it = home.path() / "said";
    std::ofstream(program) << "#!/bin/sh\nprintf '%s\\n' \"$@\" >" << said_by_it << ".new\nmv " << said_by_it
                           << ".new " << said_by_it << "\n";
    use(program.c_str(), true);
    testing::internal::CaptureStdout();
    pc->runSelfTest();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "{\"selftest\":\"launched\"}\n");

    use(program.c_str());
    pc->runSelfTest();
    EXPECT_EQ(pc->self_test_hint(), "The self-test couldn't start.");

    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    pc->runSelfTest();
    EXPECT_EQ(pc->self_test_hint(), "The self-test opens in a window of its own.");
    while (!std::filesystem::exists(said_by_it))
        ::usleep(1000);
    const auto arguments = files::read(said_by_it).value().value();
    EXPECT_EQ(text_of(arguments), "--selftest\n--data\n" + home.path().native() +
                                      "/a folder\n--server\nwss://velmo.example/ws\n");
}

} // namespace velmo
