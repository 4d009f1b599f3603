#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Matches typed text against texts on the screen, ignoring letter case, accents and variants of a character.
/// Texts are UTF-8.
namespace velmo::search {

/// The bytes [start, end) of a text, always whole characters.
struct Range {
    std::size_t start;
    std::size_t end;
    bool operator==(const Range&) const = default;
};

/// The occurrences of the query in a text, in order.
std::vector<Range> find_ranges(std::string_view text, std::string_view query);

/// Does the same for highlighting: if the query as a whole doesn't occur, finds its words.
std::vector<Range> match_ranges(std::string_view text, std::string_view query);

/// How well a query fits a name, with the best first.
enum class Fit { Start, StartsOfWords, Inside, None };

/// A query that is compared to many names.
class Query {
public:
    explicit Query(std::string_view typed);

    /// An empty query fits every name.
    Fit fit(std::string_view name) const;

    /// The rank of somebody with up to two names, with 0 as the best; nothing if neither fits. Any match of
    /// the first name ranks higher than every match of the second.
    std::optional<int> rank(std::string_view name, std::string_view second_name = {}) const;

private:
    std::vector<std::string> m_words; ///< folded
    std::string m_text;               ///< the same, separated by single spaces
};

} // namespace velmo::search
