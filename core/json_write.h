#pragma once
#include <cstdint>
#include <string>

/// Writes single values; each function appends to the text.
namespace velmo::json {

void append_integer(std::string& out, std::int64_t number);
/// The number must be finite. Keeps a fraction or an exponent, so that it reads back as a double: 12.0 stays
/// 12.0.
void append_double(std::string& out, double number);
/// The number must be finite. Writes the one form that signatures cover: 12.0 becomes 12, and 0.00001 becomes
/// 1e-05.
void append_canonical(std::string& out, double number);

} // namespace velmo::json
