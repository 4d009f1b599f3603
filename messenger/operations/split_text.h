#pragma once
#include <cstddef>
#include <string_view>
#include <vector>

namespace velmo {

/// The largest text of one message, in bytes: what the server still keeps for somebody who is offline, with
/// the envelope around it.
inline constexpr std::size_t longest_message = 4000;

/// A text as the messages that carry it: itself if it fits into one, else parts that end with a line if
/// possible, or with a word. White space at the seams is left out, and so are parts of nothing else.
std::vector<std::string_view> split_text(std::string_view text, std::size_t longest = longest_message);

} // namespace velmo
