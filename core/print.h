#pragma once
#include <fmt/format.h>

#include <cstdio>
#include <utility>

namespace velmo {

/// Prints to a standard stream. If the stream can't be written to, for example because the disk is full, the
/// text is lost and the program goes on; fmt::print would throw.
template <class... Values>
void print(std::FILE* stream, fmt::format_string<Values...> format, Values&&... values) {
    const auto text = fmt::format(format, std::forward<Values>(values)...);
    std::fwrite(text.data(), 1, text.size(), stream);
}

} // namespace velmo
