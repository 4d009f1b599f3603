#include "app/settings/status_edit.h"
#include "app/tests/stage.h"
#include "app/tests/test_account.h"
#include "app/ui/theme.h"

#include <QTimeZone>
#include <gtest/gtest.h>

namespace velmo {

TEST(StatusEdit, KeepsTheLastEmojiWhole) {
    constexpr std::pair<const char*, const char*> cases[] = {
        {"", ""},          {" ", ""},
        {"ab", "b"},       {"🎮🎧 ", "🎧"},
        {"a👍🏽", "👍🏽"}, {"👩‍👧‍👦", "👩‍👧‍👦"},
        {"🎮✈️", "✈️"},      {"🎮👩‍🚀", "👩‍🚀"},
        {"🎮🇩🇪", "🇩🇪"},    {"🇩🇪🇫", "🇫"},
        {"🎮1️⃣", "1️⃣"},
    };
    for (const auto& [written, kept] : cases)
        EXPECT_EQ(StatusEdit::lastEmoji(written).toStdString(), kept) << written;
}

TEST(StatusEdit, EndsDaysAtMidnightWhereTheUserIs) {
    struct Case {
        const char* zone;
        QDateTime now; ///< local time in that zone
        StatusEdit::ClearAfter choice;
        const char* end; ///< UTC; empty for none
    };
    const auto at = [](int year, int month, int day, int hour, int minute) {
        return QDateTime(QDate(year, month, day), QTime(hour, minute));
    };
    const Case cases[] = {
        {"Europe/Berlin", at(2025, 1, 15, 23, 59), StatusEdit::Today, "2025-01-15T23:00:00Z"},
        {"Europe/Berlin", at(2025, 3, 29, 12, 0), StatusEdit::Today, "2025-03-29T23:00:00Z"},
        {"Europe/Berlin", at(2025, 3, 30, 1, 0), StatusEdit::Today, "2025-03-30T22:00:00Z"},
        {"Europe/Berlin", at(2025, 1, 19, 12, 0), StatusEdit::ThisWeek, "2025-01-19T23:00:00Z"}, // a Sunday
        {"Europe/Berlin", at(2025, 1, 20, 12, 0), StatusEdit::ThisWeek, "2025-01-26T23:00:00Z"},
        {"Africa/Cairo", at(2024, 4, 25, 12, 0), StatusEdit::Today, ""}, // midnight is skipped
        // Midnight comes twice.
        {"America/Havana", at(2024, 11, 2, 12, 0), StatusEdit::Today, "2024-11-03T04:00:00Z"},
        {"UTC", at(2025, 1, 1, 12, 0), StatusEdit::ThirtyMinutes, "2025-01-01T12:30:00Z"},
        {"UTC", at(2025, 1, 1, 12, 0), StatusEdit::DontClear, ""},
    };
    for (const Case& test : cases) {
        const QDateTime now(test.now.date(), test.now.time(), QTimeZone(test.zone));
        const auto end = StatusEdit::end_of(test.choice, now);
        const QString shown =
            end ? QDateTime::fromMSecsSinceEpoch(*end, Qt::UTC).toString(Qt::ISODate) : QString();
        EXPECT_EQ(shown.toStdString(), test.end) << test.zone << " " << qPrintable(test.now.toString());
    }
}

TEST(CustomStatusPage, SetsAndClearsTheStatus) {
    Account account;
    account.open();
    Stage stage = account.show();
    const auto choose = [&](const char* entry) {
        stage.click("my-status");
        stage.wait_until([&] { return stage.shows(entry); });
        stage.click(entry);
    };
    choose("custom-status");
    stage.wait_until([&] { return stage.focus() == "status-text"; });
    EXPECT_EQ(stage.value("clear-after", "current").toInt(), StatusEdit::Today);
    stage.hand().type("Climbing");
    stage.click("pick-emoji-5");
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.picture(dark ? "custom-status-dark" : "custom-status");
        stage.expect_accessible();
    }
    theme().set_dark(false);
    stage.window().resize(720, 460);
    stage.picture("custom-status-small");
    stage.click("clear-after-0");
    stage.click("status-save");
    stage.wait_until([&] { return account.home().page() == Home::NoPage; });
    stage.wait_until([&] { return account.app().my_status_line() == "🧗 Climbing"; });
    EXPECT_EQ(account.app().my_status().text_until, std::nullopt);

    choose("custom-status");
    stage.wait_until([&] { return stage.shows("clear-status"); });
    EXPECT_EQ(stage.value("status-text", "text").toString(), "Climbing");
    EXPECT_EQ(stage.value("clear-after", "current").toInt(), StatusEdit::DontClear);
    stage.hand().press_key(Qt::Key_Escape);
    choose("clear-custom-status");
    stage.wait_until([&] { return account.app().my_status_line().isEmpty(); });
}

TEST(CustomStatusPage, StaysWhenItCantBeSaved) {
    Account account;
    account.open();
    Stage stage = account.show();
    account.home().openPage(Home::CustomStatus);
    stage.wait_until([&] { return stage.focus() == "status-text"; });
    stage.hand().type("Climbing");
    account.refuse("INSERT ON meta");
    stage.hand().press_key(Qt::Key_Return);
    stage.wait_until([&] { return stage.value("status-failure", "text") == "Couldn't save your status."; });
    EXPECT_EQ(account.home().page(), Home::CustomStatus);
}

} // namespace velmo
