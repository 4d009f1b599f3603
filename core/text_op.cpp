#include "core/text_op.h"

#include "core/utf8.h"

#include <unicode/utf16.h>

#include <algorithm>
#include <limits>

namespace velmo {

namespace {

constexpr std::int64_t longest_text = std::numeric_limits<std::int64_t>::max();

std::uint64_t length_of(const OpPart& part) {
    if (const auto* insert = std::get_if<Insert>(&part))
        return insert->units.size();
    const auto* retain = std::get_if<Retain>(&part);
    return retain ? retain->count : std::get<Delete>(part).count;
}

/// Goes through the parts of an edit and can take a part in several pieces.
class PartWalk {
public:
    explicit PartWalk(const TextOp& op) : m_parts(op.parts()) {}

    bool at_end() const { return m_index == m_parts.size(); }
    template <class Part> bool is() const {
        return !at_end() && std::holds_alternative<Part>(m_parts[m_index]);
    }
    std::uint64_t left() const { return length_of(m_parts[m_index]) - m_taken; }

    void advance(std::uint64_t count) {
        m_taken += count;
        if (left() == 0) {
            ++m_index;
            m_taken = 0;
        }
    }

    /// Takes the next units of an insert.
    std::u16string_view take_units(std::uint64_t count) {
        auto units = std::u16string_view(std::get<Insert>(m_parts[m_index]).units).substr(m_taken, count);
        advance(count);
        return units;
    }

private:
    const std::vector<OpPart>& m_parts;
    std::size_t m_index = 0;
    std::uint64_t m_taken = 0;
};

/// A count from the wire; 0 if it isn't a number. Fractions are cut off, and numbers out of range become the
/// nearest integer.
std::int64_t count_of(const json::Value& value) {
    if (auto integer = value.as_integer())
        return *integer;
    constexpr double limit = 9223372036854775808.0;
    auto number = value.as_double().value_or(0);
    if (number >= limit)
        return std::numeric_limits<std::int64_t>::max();
    return number < -limit ? std::numeric_limits<std::int64_t>::min() : static_cast<std::int64_t>(number);
}

bool is_valid_utf16(std::u16string_view units) {
    return textop::string_to_utf16(textop::utf16_to_string(units)) == units;
}

} // namespace

void TextOp::retain(std::uint64_t count) {
    if (count == 0)
        return;
    m_base_len += count;
    m_target_len += count;
    if (auto* last = m_parts.empty() ? nullptr : std::get_if<Retain>(&m_parts.back()))
        last->count += count;
    else
        m_parts.push_back(Retain{count});
}

void TextOp::remove(std::uint64_t count) {
    if (count == 0)
        return;
    m_base_len += count;
    if (auto* last = m_parts.empty() ? nullptr : std::get_if<Delete>(&m_parts.back()))
        last->count += count;
    else
        m_parts.push_back(Delete{count});
}

void TextOp::insert(std::u16string_view units) {
    if (units.empty())
        return;
    m_target_len += units.size();
    auto place = m_parts.end();
    if (!m_parts.empty() && std::holds_alternative<Delete>(m_parts.back()))
        --place;
    auto* before = place == m_parts.begin() ? nullptr : std::get_if<Insert>(&*std::prev(place));
    if (before)
        before->units += units;
    else
        m_parts.insert(place, Insert{std::u16string(units)});
}

bool TextOp::is_noop() const {
    return std::ranges::all_of(m_parts,
                               [](const OpPart& part) { return std::holds_alternative<Retain>(part); });
}

std::optional<std::u16string> TextOp::apply(std::u16string_view text) const {
    if (text.size() != m_base_len)
        return std::nullopt;
    std::u16string result;
    result.reserve(m_target_len);
    for (const auto& part : m_parts) {
        if (const auto* insert = std::get_if<Insert>(&part)) {
            result += insert->units;
            continue;
        }
        if (const auto* retain = std::get_if<Retain>(&part))
            result += text.substr(0, retain->count);
        text.remove_prefix(length_of(part));
    }
    return result;
}

std::optional<TextOp> TextOp::compose(const TextOp& next) const {
    if (m_target_len != next.m_base_len)
        return std::nullopt;
    TextOp both;
    PartWalk first(*this), second(next);
    while (!first.at_end() || !second.at_end()) {
        if (first.is<Delete>()) {
            both.remove(first.left());
            first.advance(first.left());
        } else if (second.is<Insert>()) {
            both.insert(second.take_units(second.left()));
        } else {
            // The second edit keeps or deletes what the first one leaves, whether kept or inserted.
            auto count = std::min(first.left(), second.left());
            bool stays = second.is<Retain>();
            second.advance(count);
            if (first.is<Insert>()) {
                auto units = first.take_units(count);
                if (stays)
                    both.insert(units);
                continue;
            }
            first.advance(count);
            if (stays)
                both.retain(count);
            else
                both.remove(count);
        }
    }
    return both;
}

std::optional<std::pair<TextOp, TextOp>> TextOp::transform(const TextOp& other) const {
    if (m_base_len != other.m_base_len)
        return std::nullopt;
    TextOp ours_moved, theirs_moved;
    PartWalk ours(*this), theirs(other);
    while (!ours.at_end() || !theirs.at_end()) {
        // Taking our insert first puts it in front if both insert at the same place.
        if (ours.is<Insert>()) {
            theirs_moved.retain(ours.left());
            ours_moved.insert(ours.take_units(ours.left()));
        } else if (theirs.is<Insert>()) {
            ours_moved.retain(theirs.left());
            theirs_moved.insert(theirs.take_units(theirs.left()));
        } else {
            auto count = std::min(ours.left(), theirs.left());
            bool we_keep = ours.is<Retain>(), they_keep = theirs.is<Retain>();
            if (we_keep && they_keep) {
                ours_moved.retain(count);
                theirs_moved.retain(count);
            } else if (they_keep) {
                ours_moved.remove(count);
            } else if (we_keep) {
                theirs_moved.remove(count);
            }
            ours.advance(count);
            theirs.advance(count);
        }
    }
    return std::pair(std::move(ours_moved), std::move(theirs_moved));
}

std::int64_t TextOp::transform_position(std::int64_t position) const {
    // Positions come from other people's devices: no sum may overflow, whatever they are.
    position = std::clamp<std::int64_t>(position, 0, longest_text - m_target_len);
    auto left = position;
    for (const auto& part : m_parts) {
        auto length = static_cast<std::int64_t>(length_of(part));
        if (std::holds_alternative<Insert>(part)) {
            position += length;
        } else {
            if (std::holds_alternative<Delete>(part))
                position -= std::min(left, length);
            left -= length;
        }
        if (left < 0)
            break;
    }
    return position;
}

std::optional<TextOp> TextOp::from_json(const json::Value& value) {
    const auto* parts = value.as_array();
    if (!parts)
        return std::nullopt;
    TextOp op;
    for (const auto& part : *parts) {
        if (const auto* text = part.as_text()) {
            op.insert(textop::string_to_utf16(*text));
        } else if (auto count = count_of(part); count > 0) {
            op.retain(count);
        } else if (count < 0) {
            op.remove(-static_cast<std::uint64_t>(count));
        } else {
            return std::nullopt;
        }
        // No text is longer than this. The sums must not wrap around to the length of a real one.
        if (std::cmp_greater(std::max(op.m_base_len, op.m_target_len), longest_text))
            return std::nullopt;
    }
    return op;
}

std::optional<json::Value> TextOp::to_json() const {
    json::Array parts;
    for (const auto& part : m_parts) {
        if (const auto* insert = std::get_if<Insert>(&part)) {
            if (!is_valid_utf16(insert->units))
                return std::nullopt;
            parts.emplace_back(textop::utf16_to_string(insert->units));
        } else {
            auto count = static_cast<std::int64_t>(length_of(part));
            parts.emplace_back(std::holds_alternative<Retain>(part) ? count : -count);
        }
    }
    return parts;
}

namespace textop {

CommonEnds common_ends(std::u16string_view before, std::u16string_view after) {
    auto shorter = std::min(before.size(), after.size());
    auto start = std::ranges::mismatch(before, after).in1 - before.begin();
    if (start > 0 && U16_IS_LEAD(before[start - 1]))
        --start;

    auto room = shorter - start;
    auto end = std::mismatch(before.rbegin(), before.rbegin() + room, after.rbegin()).first - before.rbegin();
    if (end > 0 && U16_IS_TRAIL(before[before.size() - end]))
        --end;
    return {std::size_t(start), std::size_t(end)};
}

TextOp diff(std::u16string_view before, std::u16string_view after) {
    const auto [start, end] = common_ends(before, after);
    TextOp op;
    op.retain(start);
    op.remove(before.size() - start - end);
    op.insert(after.substr(start, after.size() - start - end));
    op.retain(end);
    return op;
}

std::string utf16_to_string(std::u16string_view units) {
    std::string text;
    text.reserve(units.size());
    for (std::size_t at = 0; at < units.size();) {
        UChar32 character;
        U16_NEXT_OR_FFFD(units.data(), at, units.size(), character);
        utf8::append(text, character);
    }
    return text;
}

std::u16string string_to_utf16(std::string_view text) {
    std::u16string units;
    units.reserve(text.size());
    for (std::size_t at = 0; at < text.size();) {
        auto character = utf8::next(text, at);
        if (character > 0xFFFF)
            units += U16_LEAD(character);
        units += character > 0xFFFF ? U16_TRAIL(character) : static_cast<char16_t>(character);
    }
    return units;
}

} // namespace textop

} // namespace velmo
