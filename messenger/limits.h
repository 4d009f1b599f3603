#pragma once
#include <cstddef>

namespace velmo {

/// The largest text of one message, in bytes: what the server still keeps for somebody who is offline, with
/// the envelope around it.
inline constexpr std::size_t longest_message = 4000;

/// People in a group, the user included.
inline constexpr std::size_t largest_group = 50;

} // namespace velmo
