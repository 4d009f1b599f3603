#pragma once
#include <cstddef>
#include <cstdint>

/// What both sides keep to: whoever sends, so that nothing is lost, and whoever receives, whatever is sent.
/// Lengths are in clusters, the characters as people see them, unless something else is said.
namespace velmo {

/// The largest text of one message, in bytes: what the server still keeps for somebody who is offline, with
/// the envelope around it.
inline constexpr std::size_t longest_message = 4000;
/// The largest sealed envelope that the server keeps for somebody who is offline, in bytes.
inline constexpr std::size_t largest_waiting = 6144;
inline constexpr std::size_t longest_text = 8000; ///< of a message or an edit; receivers cut off the rest
inline constexpr std::size_t longest_reaction = 8;
inline constexpr int most_reactions = 50; ///< of one person to one message; receivers drop the others
inline constexpr std::size_t longest_name = 64;
inline constexpr std::size_t longest_title = 80; ///< of a group
inline constexpr std::size_t longest_id = 64;
inline constexpr std::size_t most_ids = 500; ///< of messages in one receipt or deletion
inline constexpr std::int64_t longest_timer = 365LL * 24 * 60 * 60; ///< until messages disappear, in seconds

/// People in a group, the user included.
inline constexpr std::size_t largest_group = 50;

} // namespace velmo
