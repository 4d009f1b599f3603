#pragma once
#include <cstddef>
#include <string_view>

/// Where the clusters of a text lie: what a reader takes for one character (an extended grapheme cluster).
namespace velmo::text {

/// Where the first clusters end, at most count of them. Walks no further than that. A letter may carry any
/// number of marks: what is longer than people write counts as several clusters, so that a count limits the
/// bytes too.
std::size_t end_of_clusters(std::string_view text, std::size_t count);

/// Where the last clusters begin, at most count of them, counted in the same way.
std::size_t start_of_last_clusters(std::string_view text, std::size_t count);

/// The first place from offset on that lies between two clusters or at the end of the text.
std::size_t boundary_from(std::string_view text, std::size_t offset);

} // namespace velmo::text
