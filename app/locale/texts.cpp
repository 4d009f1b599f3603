#include "app/locale/texts.h"

#include "core/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace velmo {

QString format_size(std::int64_t bytes) {
    const auto size = static_cast<double>(std::max<std::int64_t>(bytes, 0));
    const auto text = size < 1e3   ? fmt::format("{} bytes", size)
                      : size < 1e6 ? fmt::format("{:.0f} KB", size / 1e3)
                      : size < 1e9 ? fmt::format("{:.1f} MB", size / 1e6)
                                   : fmt::format("{:.1f} GB", size / 1e9);
    return QString::fromStdString(text);
}

QString format_length(double seconds) {
    constexpr double longest = 86'400;
    const auto whole = std::lround(std::clamp(seconds, 0., longest));
    return QString::fromStdString(fmt::format("{}:{:02}", whole / 60, whole % 60));
}

QString one_line(std::string_view text) {
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())).simplified();
}

bool is_blank(const QString& text) { return text::is_blank(text.toStdString()); }

QString in_ascii_digits(QString text) {
    for (QChar& character : text) {
        if (character.isDigit())
            character = QChar('0' + character.digitValue());
    }
    return text;
}

QString in_its_own_direction(const QString& name) {
    // Direction marks in the name would affect the text around it.
    QString kept = name;
    kept.removeIf(
        [](QChar c) { return (c >= u'\u202A' && c <= u'\u202E') || (c >= u'\u2066' && c <= u'\u2069'); });
    const auto runs_leftwards = [](char32_t character) {
        const auto direction = QChar::direction(character);
        return direction == QChar::DirR || direction == QChar::DirAL;
    };
    return std::ranges::any_of(kept.toUcs4(), runs_leftwards) ? QChar(0x2068) + kept + QChar(0x2069) : kept;
}

} // namespace velmo
