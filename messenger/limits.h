#pragma once
#include <cstddef>

namespace velmo {

/// The largest text of one message, in bytes: what the server still keeps for somebody who is offline, with
/// the envelope around it.
inline constexpr std::size_t longest_message = 4000;

} // namespace velmo
