#pragma once
#include <QDateTime>
#include <QString>

#include <array>
#include <cstdint>
#include <memory>
#include <string>

/// How the window writes dates and times. Times are given in milliseconds since 1970 and shown in this PC's
/// time zone. Only for the window's thread.
namespace velmo::locale {

enum class DateStyle {
    Time,              ///< 09:05
    DayMonthShort,     ///< 4 Mar
    WeekdayDayMonth,   ///< Tuesday, 4 March
    DayMonthYear,      ///< 4 March 2025
    DayMonthYearShort, ///< 4 Mar 2025
};

/// Formats dates in the language, order and calendar of a locale, such as "de_DE.UTF-8". For unknown locales
/// and "C", uses the formats shown above.
class DateFormatter {
public:
    explicit DateFormatter(const std::string& locale_name);
    ~DateFormatter();

    QString format(const QDateTime& local, DateStyle style) const;

private:
    struct Patterns;
    std::unique_ptr<Patterns> m_patterns; ///< null: uses the fixed formats
};

/// The user's locale for dates: VELMO_LOCALE, or the system's own variables.
std::string date_locale();

std::int64_t current_time();

/// In the user's locale.
QString format_date(std::int64_t time, DateStyle style);
QString format_time(std::int64_t time);

/// The short form for lists: the time for today, "Yesterday", or the date. Empty if there is no time.
QString time_label(std::int64_t time, std::int64_t now = current_time());
/// How long ago it was: "5 minutes ago".
QString relative_time(std::int64_t time, std::int64_t now = current_time());
/// The number of midnights between the two.
std::int64_t days_ago(std::int64_t time, std::int64_t now = current_time());

} // namespace velmo::locale
