#include "app/settings/this_pc.h"

#include "app/tests/stage.h"
#include "platform/tests/temporary_folder.h"

#include <gmock/gmock.h>

namespace velmo {

using testing::HasSubstr;

namespace {

/// A user whose folders are empty, and who reads what velmo says.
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
    void use(const char* program) {
        pc.emplace(settings, "wss://velmo.example/ws", ProgramEntries(program, Bytes()), false);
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

TEST_F(ThisPcTest, LeavesAndComesBack) {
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
    use("/tmp/unpacked/velmo");
    pc->addToMenu();
    EXPECT_THAT(hear().toStdString(), HasSubstr("/tmp. Move it to another folder first."));
    EXPECT_FALSE(pc->in_menu());
}

} // namespace velmo
