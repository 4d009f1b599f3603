#pragma once
#include <cstdint>
#include <vector>

/// Finds out what two rows of words have in common.
namespace velmo::notes {

/// Of a word, or of its place in a row. Notes have far fewer.
using Number = std::uint32_t;
using Numbers = std::vector<Number>;
inline constexpr Number none = Number(-1);

/// For each word of `from`, the place of the same word in `to`, or `none`. The matches are in the same order
/// in both rows.
Numbers partners(const Numbers& from, const Numbers& to);

} // namespace velmo::notes
