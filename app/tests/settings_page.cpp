#include "app/settings/limit_rows.h"
#include "app/tests/meeting.h"
#include "app/ui/theme.h"
#include "messenger/files.h"
#include "messenger/own_account.h"

#include <QClipboard>
#include <QGuiApplication>
#include <gtest/gtest.h>

namespace velmo {

TEST(LimitRows, SayWhatTheServerGrants) {
    const auto text = [](const AccountLimits& limits) {
        std::string lines;
        for (const auto& [title, value] : LimitRows::rows_of(limits))
            lines += (title + ": " + value + "\n").toStdString();
        return lines;
    };
    const AccountLimits free{.offline_per_day = 20,
                             .max_body = 6144,
                             .wait_days = 1,
                             .blobs = true,
                             .blob_max = 2'000'000,
                             .offline_today = 3};
    EXPECT_EQ(text(free), "Messages to someone offline: 20 a day (3 today)\n"
                          "Longest message to someone offline: 6 KB\n"
                          "Undelivered messages wait: 1 day\n"
                          "Files to someone offline: Up to 2.0 MB\n");
    EXPECT_EQ(text({.wait_days = 7}), "Messages to someone offline: No limit\n"
                                      "Longest message to someone offline: 0 bytes\n"
                                      "Undelivered messages wait: 7 days\n"
                                      "Files to someone offline: Sent once they're online\n");
    EXPECT_EQ(text({.tier = "paid", .traffic_month = 1000}), "Traffic this month: 1 KB\n");
    EXPECT_EQ(text({.tier = "paid", .traffic_included = 5'000'000, .traffic_month = 1000}),
              "Traffic this month: 1 KB of 5.0 MB\n");
}

struct SettingsPageTest : Meeting {
    Stage stage = open();
    Stage open() {
        Meeting::SetUp();
        ada.home().openPage(Home::Settings);
        return show();
    }
    void SetUp() override {}
};

TEST_F(SettingsPageTest, IsPicturedAndAccessible) {
    stage.window().resize(1000, 2200);
    stage.wait_until([&] { return ada.app().link() == AppModel::Connected; });
    stage.expect_accessible();
    stage.picture("settings-light");
    theme().set_dark(true);
    stage.picture("settings-dark");
    theme().set_dark(false);
    stage.window().resize(720, 460);
    stage.picture("settings-small");
}

TEST_F(SettingsPageTest, ChangesWhatItShows) {
    stage.window().resize(1000, 2200);
    stage.click("state-2");
    stage.wait_until([&] { return ada.app().my_state() == PresenceDot::DoNotDisturb; });
    stage.click("notify-preview-1");
    stage.wait_until([&] { return views::notify_preview(ada.app().messenger()) == NotifyPreview::Name; });
    stage.click("save-received");
    stage.wait_until([&] { return !stage.value("save-received", "on").toBool(); });
    EXPECT_FALSE(views::saves_files(ada.app().messenger()));
    stage.click("copy-id");
    EXPECT_EQ(QGuiApplication::clipboard()->text(), ada.app().account());

    stage.click("server-host");
    stage.hand().press_key(Qt::Key_A, Qt::ControlModifier);
    stage.hand().type("not a host");
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage.value("server-host", "text"), "127.0.0.1");
    stage.hand().press_key(Qt::Key_A, Qt::ControlModifier);
    stage.hand().type(" https://Velmo.example/x ");
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage.value("server-host", "text"), "velmo.example");
    stage.wait_until(
        [&] { return ada.shell().pc().server_hint() == "Takes effect the next time velmo opens."; });
}

TEST_F(SettingsPageTest, LeadsToTheLicences) {
    stage.window().resize(1000, 2200);
    stage.click("open-licenses");
    stage.expect_accessible();
    stage.window().resize(1000, 680);
    stage.hand().press_key(Qt::Key_End);
    stage.wait_until([&] { return stage.value("licenses", "atYEnd").toBool(); });
    stage.picture("licences-end");
    stage.hand().press_key(Qt::Key_Home);
    EXPECT_TRUE(stage.value("licenses", "atYBeginning").toBool());
    stage.click("licenses-done");
    EXPECT_EQ(ada.home().page(), Home::Settings);
}

} // namespace velmo
