#pragma once
#include "core/json.h"

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

/// Edits of a shared text. All counts are in UTF-16 code units.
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

/// One edit, covering the text from start to end. It can only be built with retain, insert and remove, which
/// normalise it: neighbouring parts of one kind are joined, and an insert stands before a delete at the same
/// place.
class TextOp {
public:
    void retain(std::uint64_t count);
    void insert(std::u16string_view units);
    void remove(std::uint64_t count);

    const std::vector<OpPart>& parts() const { return m_parts; }
    std::uint64_t base_len() const { return m_base_len; }     ///< length of the text that it applies to
    std::uint64_t target_len() const { return m_target_len; } ///< length of the resulting text
    bool is_noop() const;
    bool operator==(const TextOp&) const = default;

    /// Returns nothing if the edit doesn't fit the text.
    std::optional<std::u16string> apply(std::u16string_view text) const;
    /// Combines this edit and the one that follows it.
    std::optional<TextOp> compose(const TextOp& next) const;
    /// Transforms two concurrent edits: this one to apply after the other, and the other to apply after this
    /// one. If both insert at the same place, ours comes first.
    std::optional<std::pair<TextOp, TextOp>> transform(const TextOp& other) const;
    std::int64_t transform_position(std::int64_t position) const;

    /// The wire format is an array: n keeps n units, -n deletes n, a text is inserted.
    static std::optional<TextOp> from_json(const json::Value& value);
    /// Returns nothing if an insert isn't valid UTF-16 and can't be written.
    std::optional<json::Value> to_json() const;

private:
    std::vector<OpPart> m_parts;
    std::uint64_t m_base_len = 0;
    std::uint64_t m_target_len = 0;
};

namespace textop {
/// How many units the beginnings and the ends of two texts have in common, without cutting a surrogate pair.
/// The texts differ in between.
struct CommonEnds {
    std::size_t start;
    std::size_t end;
};
CommonEnds common_ends(std::u16string_view before, std::u16string_view after);
/// The edit that turns one text into the other, as a single changed region.
TextOp diff(std::u16string_view before, std::u16string_view after);
/// Unpaired surrogates become U+FFFD.
std::string utf16_to_string(std::u16string_view units);
std::u16string string_to_utf16(std::string_view text);
} // namespace textop

} // namespace velmo
