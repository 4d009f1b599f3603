#pragma once
#include "messenger/limits.h"

#include <string_view>
#include <vector>

namespace velmo {

/// Splits a text into messages: a single one if it fits, otherwise parts that end at a line break if
/// possible, or after a word. White space at the seams is dropped, along with parts that consist of nothing
/// else. No part exceeds `longest` bytes, neither as it is nor in an envelope, where line breaks and quotes
/// take two bytes.
std::vector<std::string_view> split_text(std::string_view text, std::size_t longest = longest_message,
                                         std::size_t longest_written = largest_waiting);

} // namespace velmo
