#pragma once
#include <cstdint>
#include <vector>

/// Finds out what two sequences of words have in common.
namespace velmo::notes {

/// Identifies a word, or its position in a sequence.
using Number = std::uint32_t;
using Numbers = std::vector<Number>;
inline constexpr Number none = Number(-1);

/// For each word of `from`, the position of the same word in `to`, or `none`. The matches are in the same
/// order in both.
Numbers partners(const Numbers& from, const Numbers& to);

} // namespace velmo::notes
