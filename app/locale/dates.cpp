/*
 * Turns timestamps into the texts that the window shows. A timestamp becomes a local date first,
 * and a formatter then writes it with ICU patterns for the user's locale, or in fixed English
 * forms if those can't be made. The user's formatter is created at the first use and kept, so
 * later changes to the environment variables have no effect on it. "Yesterday" and counts of days
 * follow the local calendar, not spans of 24 hours.
 */
#include "app/locale/dates.h"

#include <unicode/dtptngen.h>
#include <unicode/smpdtfmt.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <span>

namespace velmo::locale {

namespace {

constexpr std::int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour;

/// The parts of each style. The locale decides on their order and form.
constexpr std::array<const char16_t*, 5> skeletons{u"", u"MMMd", u"EEEEMMMMd", u"yMMMMd", u"yMMMd"};

QString fixed_form(const QDateTime& local, DateStyle style) {
    // The value of DateStyle is the index here, in skeletons and in Patterns, so all of them must
    // keep its order and gain an entry with each new style.
    constexpr std::array<const char*, 5> forms{"HH:mm", "d MMM", "dddd, d MMMM", "d MMMM yyyy", "d MMM yyyy"};
    return QLocale::c().toString(local, forms[static_cast<std::size_t>(style)]);
}

/// Returns the locale for a name that the system uses, if its language is known.
std::optional<icu::Locale> find_locale(std::string name) {
    // Some languages have two scripts, and the system marks the Latin one in its own way.
    if (const auto latin = name.find("@latin"); latin != std::string::npos)
        name = name.substr(0, name.find('_')) + "_Latn" + name.substr(name.find('_'), 3);
    // By now "sr_RS@latin" has become "sr_Latn_RS".
    const auto locale = icu::Locale::createCanonical(name.c_str());
    std::int32_t count = 0;
    const auto* all = icu::Locale::getAvailableLocales(count);
    const auto has_language = [&](const icu::Locale& known) {
        return std::string_view(known.getLanguage()) == locale.getLanguage();
    };
    // Only the language is compared, so a known language with an unlisted region is still
    // accepted.
    const bool known = std::ranges::any_of(std::span(all, static_cast<std::size_t>(count)), has_language);
    return known ? std::optional(locale) : std::nullopt;
}

QDateTime local_time(std::int64_t time) {
    auto local = QDateTime::fromMSecsSinceEpoch(time);
    // A time that somebody else sent may not be a valid date.
    constexpr int last_year = 262'142;
    // The present stands in for such a time, so callers get a date that they can format and count
    // from.
    return std::abs(local.date().year()) <= last_year && local.isValid() ? local
                                                                         : QDateTime::currentDateTime();
}

QString count_of(std::int64_t count, const char* unit) {
    return count == 1 ? QString("1 %1 ago").arg(unit) : QString("%1 %2s ago").arg(count).arg(unit);
}

const DateFormatter& users_formatter() {
    static const DateFormatter formatter(date_locale());
    return formatter;
}

} // namespace

struct DateFormatter::Patterns {
    std::array<std::unique_ptr<icu::DateFormat>, 5> by_style;
};

DateFormatter::DateFormatter(const std::string& locale_name) {
    const auto locale = find_locale(locale_name);
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::DateTimePatternGenerator> generator;
    if (locale)
        generator.reset(icu::DateTimePatternGenerator::createInstance(*locale, status));
    if (!generator || U_FAILURE(status))
        return;

    Patterns patterns;
    // The time has no skeleton: ICU's short form decides between 12 and 24 hours. The loop
    // therefore starts at 1.
    patterns.by_style[0].reset(icu::DateFormat::createTimeInstance(icu::DateFormat::kShort, *locale));
    for (std::size_t style = 1; style < skeletons.size(); ++style)
        patterns.by_style[style] = std::make_unique<icu::SimpleDateFormat>(
            generator->getBestPattern(skeletons[style], status), *locale, status);
    // ICU calls keep an earlier failure in the status, so one check after the loop covers each
    // pattern. Unless all succeed, m_patterns stays null and the fixed forms are used for every
    // style.
    if (U_FAILURE(status) || !patterns.by_style[0])
        return;
    // format() passes the local clock time as if it were UTC, and any other zone would shift it
    // again. Two hours east of UTC, 07:05 UTC is passed as 09:05 and written like that.
    for (const auto& format : patterns.by_style)
        format->setTimeZone(*icu::TimeZone::getGMT());
    m_patterns = std::make_unique<Patterns>(std::move(patterns));
}

// Defined here because the header only declares Patterns, and deleting it needs the complete type.
DateFormatter::~DateFormatter() = default;

QString DateFormatter::format(const QDateTime& local, DateStyle style) const {
    if (!m_patterns)
        return fixed_form(local, style);
    // The patterns always use UTC. The offset comes from Qt, which notices when the PC moves to another time
    // zone.
    const auto clock = local.toMSecsSinceEpoch() + local.offsetFromUtc() * std::int64_t{1000};
    icu::UnicodeString text;
    m_patterns->by_style[static_cast<std::size_t>(style)]->format(static_cast<UDate>(clock), text);
    return QString::fromUtf16(text.getBuffer(), text.length());
}

std::string date_locale() {
    // VELMO_LOCALE counts even if it is set but empty, whereas an empty system variable gives way
    // to the next one.
    if (qEnvironmentVariableIsSet("VELMO_LOCALE"))
        return qgetenv("VELMO_LOCALE").toStdString();
    for (const char* variable : {"LC_ALL", "LC_TIME", "LANG"})
        if (!qEnvironmentVariableIsEmpty(variable))
            return qgetenv(variable).toStdString();
    return {};
}

std::int64_t current_time() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

QString format_date(std::int64_t time, DateStyle style) {
    return users_formatter().format(local_time(time), style);
}

QString format_time(std::int64_t time) { return format_date(time, DateStyle::Time); }

QString time_label(std::int64_t time, std::int64_t now) {
    if (time <= 0)
        return {};
    // A message from 23:50 is from "Yesterday" at 00:10, though only 20 minutes have passed. A
    // time on a later day gives a negative number and is shown as a date.
    const auto days = days_ago(time, now);
    if (days == 0)
        return format_time(time);
    return days == 1 ? "Yesterday" : format_date(time, DateStyle::DayMonthShort);
}

QString relative_time(std::int64_t time, std::int64_t now) {
    const auto elapsed = now - time;
    // This includes times in the future, such as those from a PC whose clock is ahead.
    if (elapsed < minute)
        return "just now";
    if (elapsed < hour)
        return count_of(elapsed / minute, "minute");
    if (elapsed < day)
        return count_of(elapsed / hour, "hour");
    const auto days = days_ago(time, now);
    // A day has 25 hours when the clocks go back, so 24 hours can pass without a midnight; the
    // lower limit then gives "1 day ago" instead of 0. From Monday 23:00 to Wednesday 01:00 is 26
    // hours, but "2 days ago".
    return days == 1 ? "yesterday" : count_of(std::max<std::int64_t>(days, 1), "day");
}

std::int64_t days_ago(std::int64_t time, std::int64_t now) {
    return local_time(time).date().daysTo(local_time(now).date());
}

} // namespace velmo::locale
