#pragma once
#include <string_view>

namespace velmo {

/// Stores why the program is about to end. Crash reports begin with this text; it is empty if the reason is
/// unknown.
void set_last_words(std::string_view words);
const char* last_words();

/// Ends the program, naming the place and the condition that failed.
[[noreturn]] void verification_failed(const char* condition, const char* file, int line);

} // namespace velmo

/// Checks what can only fail if the program itself is wrong. Bad input, a full disk or a lost connection are
/// errors to return instead. Active in every build.
#define VERIFY(condition)                                                                                    \
    (static_cast<bool>(condition) ? void() : ::velmo::verification_failed(#condition, __FILE__, __LINE__))
