#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace velmo::selftest {

/// Parses a time as web servers write it, "Sun, 06 Nov 1994 08:49:37 GMT", into seconds since 1970. Returns
/// nothing for other formats.
std::optional<std::int64_t> parse_http_date(std::string_view text);

} // namespace velmo::selftest
