#pragma once
#include <QDateTime>
#include <QString>

#include <array>
#include <cstdint>
#include <memory>
#include <string>

/// How the window writes dates and times. A time is given in milliseconds since 1970, as messages have it,
/// and shown in the time zone of this PC. All of this belongs to the window's thread.
namespace velmo::locale {

enum class DateStyle {
    Time,              ///< 09:05
    DayMonthShort,     ///< 4 Mar
    WeekdayDayMonth,   ///< Tuesday, 4 March
    DayMonthYear,      ///< 4 March 2025
    DayMonthYearShort, ///< 4 Mar 2025
};

/// Writes dates with the words, the order and the calendar of one locale, such as "de_DE.UTF-8". For a name
/// that nobody knows, and for "C", it writes them as in the examples above.
class DateFormatter {
public:
    explicit DateFormatter(const std::string& locale_name);
    ~DateFormatter();

    QString format(const QDateTime& local, DateStyle style) const;

private:
    struct Patterns;
    std::unique_ptr<Patterns> m_patterns; ///< none: the fixed forms
};

/// The locale that the user has chosen for dates: VELMO_LOCALE, or what the system's own variables say.
std::string date_locale();

std::int64_t current_time();

/// In the user's locale.
QString format_date(std::int64_t time, DateStyle style);
QString format_time(std::int64_t time);

/// The short form for lists: the time of today's, "Yesterday", or the day. Empty when there is no time.
QString time_label(std::int64_t time, std::int64_t now = current_time());
/// How long ago, in words: "5 minutes ago".
QString relative_time(std::int64_t time, std::int64_t now = current_time());
/// How many midnights lie between the two.
std::int64_t days_ago(std::int64_t time, std::int64_t now = current_time());

} // namespace velmo::locale
