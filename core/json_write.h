#pragma once
#include <cstdint>
#include <string>

/// How single values are written; each appends to the text so far.
namespace velmo::json {

void append_integer(std::string& out, std::int64_t number);
/// Finite. Keeps a fraction or an exponent, so that it reads back as a double: 12.0 stays 12.0.
void append_double(std::string& out, double number);
/// Finite. The one form that signatures cover: 12.0 is 12, and 0.00001 is 1e-05.
void append_canonical(std::string& out, double number);

} // namespace velmo::json
