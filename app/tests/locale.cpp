#include "app/locale/dates.h"
#include "app/locale/texts.h"

#include <gtest/gtest.h>

namespace velmo::locale {

namespace {

std::int64_t local(int month, int day, int hour, int minute, int second = 0) {
    return QDateTime(QDate(2025, month, day), QTime(hour, minute, second)).toMSecsSinceEpoch();
}

} // namespace

TEST(Dates, HaveTheWordsAndTheOrderOfTheirLocale) {
    const QDateTime time(QDate(2025, 3, 4), QTime(9, 5));
    const struct {
        const char* locale;
        std::array<const char*, 5> expected;
    } cases[] = {
        {"en_GB.UTF-8", {"09:05", "4 Mar", "Tuesday, 4 March", "4 March 2025", "4 Mar 2025"}},
        {"de-DE", {"09:05", "4. März", "Dienstag, 4. März", "4. März 2025", "4. März 2025"}},
        {"en_US", {"9:05 AM", "Mar 4", "Tuesday, March 4", "March 4, 2025", "Mar 4, 2025"}},
        {"sr_RS@latin", {"09:05", "4. mar", "utorak, 4. mart", "4. mart 2025.", "4. mar 2025."}},
        {"ja_JP", {"9:05", "3月4日", "3月4日火曜日", "2025年3月4日", "2025年3月4日"}},
        {"C.UTF-8", {"09:05", "4 Mar", "Tuesday, 4 March", "4 March 2025", "4 Mar 2025"}},
        {"nowhere", {"09:05", "4 Mar", "Tuesday, 4 March", "4 March 2025", "4 Mar 2025"}},
    };
    for (const auto& [name, expected] : cases) {
        const DateFormatter formatter(name);
        for (int style = 0; style < 5; ++style)
            EXPECT_EQ(formatter.format(time, DateStyle(style)).simplified().toStdString(), expected[style])
                << name;
    }
}

TEST(Dates, SayYesterdayFromMidnightOn) {
    const auto now = local(3, 5, 0, 1);
    EXPECT_EQ(time_label(local(3, 4, 23, 59), now), "Yesterday");
    EXPECT_EQ(time_label(local(3, 5, 8, 0), now), format_time(local(3, 5, 8, 0))) << "a clock set back";
    EXPECT_EQ(time_label(local(3, 3, 23, 59), now),
              format_date(local(3, 3, 23, 59), DateStyle::DayMonthShort));
    EXPECT_EQ(time_label(0, now), "");
    EXPECT_EQ(days_ago(std::numeric_limits<std::int64_t>::max(), current_time()), 0) << "no date at all";
}

TEST(Dates, CountHoursByTheClockAndDaysByTheCalendar) {
    const auto now = local(3, 5, 12, 0);
    const std::pair<std::int64_t, const char*> cases[] = {
        {now + 5000, "just now"},
        {now - 59'999, "just now"},
        {now - 60'000, "1 minute ago"},
        {now - 120'000, "2 minutes ago"},
        {local(3, 4, 12, 0, 1), "23 hours ago"},
        {local(3, 4, 12, 0), "yesterday"},
        {local(3, 3, 23, 59), "2 days ago"},
    };
    for (const auto& [time, expected] : cases)
        EXPECT_EQ(relative_time(time, now).toStdString(), expected);
}

TEST(Texts, SizesAreRoundedToWhatIsShown) {
    const std::pair<std::int64_t, const char*> cases[] = {
        {-5, "0 bytes"},
        {999, "999 bytes"},
        {1'000, "1 KB"},
        {2'500, "2 KB"},
        {999'999, "1000 KB"},
        {2'500'000, "2.5 MB"},
        {999'999'999, "1000.0 MB"},
        {5'000'000'000'000, "5000.0 GB"},
    };
    for (const auto& [bytes, expected] : cases)
        EXPECT_EQ(format_size(bytes).toStdString(), expected);
}

TEST(Names, KeepTheDirectionOfTheSentenceAroundThem) {
    const std::pair<QString, QString> cases[] = {
        {"Ann", "Ann"},
        {"שרה", "\u2068שרה\u2069"},
        {"Ann שרה", "\u2068Ann שרה\u2069"},
        {"\u202Enna", "nna"},
        {"שרה\u2069\u202E", "\u2068שרה\u2069"},
    };
    for (const auto& [name, shown] : cases)
        EXPECT_EQ(in_its_own_direction(name), shown) << qUtf8Printable(name);
}

} // namespace velmo::locale
