#pragma once
#include <cstddef>
#include <cstdint>

/// The limits that both sides observe: senders so that nothing gets lost, receivers regardless of what is
/// sent. Lengths are in clusters, the characters that people see, unless stated otherwise.
namespace velmo {

/// The longest text of a single message, in bytes: with its envelope, the server still stores this much for
/// somebody who is offline.
inline constexpr std::size_t longest_message = 4000;
/// The largest sealed envelope that the server stores for somebody who is offline, in bytes.
inline constexpr std::size_t largest_waiting = 6144;
inline constexpr std::size_t longest_text = 8000; ///< of a message or an edit; receivers cut off the rest
inline constexpr std::size_t longest_reaction = 8;
inline constexpr int most_reactions = 50; ///< of one person on one message; receivers drop any more
inline constexpr std::size_t longest_name = 64;
inline constexpr std::size_t longest_title = 80; ///< of a group
inline constexpr std::size_t longest_id = 64;
inline constexpr std::size_t most_ids = 500; ///< the number of messages in one receipt or deletion
/// The longest time until messages disappear, in seconds.
inline constexpr std::int64_t longest_timer = 365LL * 24 * 60 * 60;

/// The number of people in a group, including the user.
inline constexpr std::size_t largest_group = 50;

} // namespace velmo
