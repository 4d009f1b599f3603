#pragma once
#include "core/json.h"

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

/// Edits of a shared text. Every count is one of UTF-16 code units.
namespace velmo {

struct Retain {
    std::uint64_t count;
    bool operator==(const Retain&) const = default;
};
struct Insert {
    std::u16string units;
    bool operator==(const Insert&) const = default;
};
struct Delete {
    std::uint64_t count;
    bool operator==(const Delete&) const = default;
};
using OpPart = std::variant<Retain, Insert, Delete>;

/// One edit, from the start of the text to its end. Built only by retain, insert and remove, which keep it in
/// one form: neighbours of a kind are joined, and an insert stands before the delete at the same place.
class TextOp {
public:
    void retain(std::uint64_t count);
    void insert(std::u16string_view units);
    void remove(std::uint64_t count);

    const std::vector<OpPart>& parts() const { return m_parts; }
    std::uint64_t base_len() const { return m_base_len; }     ///< of the text that it applies to
    std::uint64_t target_len() const { return m_target_len; } ///< of the text that it makes
    bool is_noop() const;
    bool operator==(const TextOp&) const = default;

    /// None when the edit doesn't fit the text.
    std::optional<std::u16string> apply(std::u16string_view text) const;
    /// This edit and then the next one, as one.
    std::optional<TextOp> compose(const TextOp& next) const;
    /// This edit moved over a concurrent one, and that one moved over this. At one place, ours goes in front.
    std::optional<std::pair<TextOp, TextOp>> transform(const TextOp& other) const;
    std::int64_t transform_position(std::int64_t position) const;
    /// This edit as two, of which the first inserts at most so many units and has no more parts than that.
    std::pair<TextOp, TextOp> split(std::size_t most) const;

    /// An array: n keeps n units, -n deletes n, a text is inserted.
    static std::optional<TextOp> from_json(const json::Value& value);
    /// None when an insert isn't valid UTF-16 and so can't be written.
    std::optional<json::Value> to_json() const;

private:
    std::vector<OpPart> m_parts;
    std::uint64_t m_base_len = 0;
    std::uint64_t m_target_len = 0;
};

namespace textop {
/// With how many units both texts begin and end, without cutting a surrogate pair. What lies between differs.
struct CommonEnds {
    std::size_t start;
    std::size_t end;
};
CommonEnds common_ends(std::u16string_view before, std::u16string_view after);
/// The edit that turns one text into the other: one changed region.
TextOp diff(std::u16string_view before, std::u16string_view after);
/// Unpaired surrogates become U+FFFD.
std::string utf16_to_string(std::u16string_view units);
std::u16string string_to_utf16(std::string_view text);
} // namespace textop

} // namespace velmo
