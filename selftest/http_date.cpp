#include "selftest/http_date.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <ranges>
#include <vector>

namespace velmo::selftest {
namespace {

std::vector<std::string_view> split(std::string_view text, char mark) {
    std::vector<std::string_view> pieces;
    for (const auto piece : std::views::split(text, mark))
        pieces.emplace_back(piece.begin(), piece.end());
    return pieces;
}

std::optional<std::int16_t> number(std::string_view text) {
    std::int16_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(value) : std::nullopt;
}

} // namespace

/// Hours, minutes and seconds may exceed their range, as in a leap second; the excess is simply added.
std::optional<std::int64_t> parse_http_date(std::string_view text) {
    using namespace std::chrono;
    constexpr std::array months{"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    auto pieces = split(text, ' ');
    std::erase(pieces, "");
    if (pieces.size() != 6 || pieces[5] != "GMT")
        return std::nullopt;
    const auto day_number = number(pieces[1]);
    const auto month_number = std::ranges::find(months, pieces[2]) - months.begin() + 1;
    const auto year_number = number(pieces[3]);
    const auto time = split(pieces[4], ':');
    if (!day_number || month_number > 12 || !year_number || time.size() != 3)
        return std::nullopt;
    const auto hour = number(time[0]), minute = number(time[1]), second = number(time[2]);
    if (!hour || !minute || !second)
        return std::nullopt;

    const sys_days first = year(*year_number) / month(static_cast<unsigned>(month_number)) / 1;
    const auto moment = first + days(*day_number - 1) + hours(*hour) + minutes(*minute) + seconds(*second);
    return duration_cast<seconds>(moment.time_since_epoch()).count();
}

} // namespace velmo::selftest
