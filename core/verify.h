#pragma once
#include <string_view>

namespace velmo {

/// Notes why the program is about to end. Reports of a crash begin with it; it is empty when nobody knew.
void set_last_words(std::string_view words);
const char* last_words();

/// Ends the program with the place and the condition that didn't hold.
[[noreturn]] void verification_failed(const char* condition, const char* file, int line);

} // namespace velmo

/// For what can't happen unless the program itself is wrong. Bad input, a full disk or a lost connection are
/// errors to hand upwards instead. Checked in every build.
#define VERIFY(condition)                                                                                    \
    (static_cast<bool>(condition) ? void() : ::velmo::verification_failed(#condition, __FILE__, __LINE__))
