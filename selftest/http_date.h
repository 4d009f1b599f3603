#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace velmo::selftest {

/// The seconds since 1970 of a time as web servers write it, "Sun, 06 Nov 1994 08:49:37 GMT". None for other
/// forms.
std::optional<std::int64_t> parse_http_date(std::string_view text);

} // namespace velmo::selftest
