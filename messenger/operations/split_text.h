#pragma once
#include "messenger/limits.h"

#include <string_view>
#include <vector>

namespace velmo {

/// A text as the messages that carry it: itself if it fits into one, else parts that end with a line if
/// possible, or with a word. White space at the seams is left out, and so are parts of nothing else.
/// Each part has at most that many bytes, also as an envelope writes it: line breaks and quotes take two
/// there.
std::vector<std::string_view> split_text(std::string_view text, std::size_t longest = longest_message,
                                         std::size_t longest_written = largest_waiting);

} // namespace velmo
