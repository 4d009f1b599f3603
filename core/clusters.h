#pragma once
#include <cstddef>
#include <string_view>

/// Finds the clusters of a text: what a reader sees as one character (an extended grapheme cluster).
namespace velmo::text {

/// The end of the first `count` clusters, or of the text if it has fewer; reads no further than that. Since a
/// letter can carry any number of marks, an overlong cluster counts as several, so that a count also limits
/// the bytes.
std::size_t end_of_clusters(std::string_view text, std::size_t count);

/// The start of the last `count` clusters, counted the same way.
std::size_t start_of_last_clusters(std::string_view text, std::size_t count);

/// The first position from `offset` on that lies between two clusters or at the end of the text.
std::size_t boundary_from(std::string_view text, std::size_t offset);

} // namespace velmo::text
