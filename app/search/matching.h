#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// How what somebody types finds texts on screen: letter case, accents and variants of a character don't
/// matter. Texts are UTF-8.
namespace velmo::search {

/// The bytes [start, end) of a text, always whole characters.
struct Range {
    std::size_t start;
    std::size_t end;
    bool operator==(const Range&) const = default;
};

/// The places of the query in a text, in order.
std::vector<Range> find_ranges(std::string_view text, std::string_view query);

/// The same to highlight: where the query as a whole isn't found, the places of its words.
std::vector<Range> match_ranges(std::string_view text, std::string_view query);

/// How well a typed query fits a name, the best first.
enum class Fit { Start, StartsOfWords, Inside, None };

/// A query that many names are compared with.
class Query {
public:
    explicit Query(std::string_view typed);

    /// An empty query fits every name.
    Fit fit(std::string_view name) const;

    /// The rank of somebody with up to two names, 0 being the best; none when neither name fits. Every fit of
    /// the first name is better than any of the second.
    std::optional<int> rank(std::string_view name, std::string_view second_name = {}) const;

private:
    std::vector<std::string> m_words; ///< folded
    std::string m_text;               ///< the same with single blanks
};

} // namespace velmo::search
