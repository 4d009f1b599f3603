#pragma once
#include <compare>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <vector>

namespace velmo {

/// The name of a letter in a shared text: a random number of whoever wrote it, and which of their letters it
/// is. Nobody may use a name twice.
struct LetterName {
    std::uint64_t writer = 0; ///< 0: no letter, but the beginning of the text
    std::uint32_t count = 0;
    auto operator<=>(const LetterName&) const = default;

    /// Marks writers who only received a text without names, and had to name its letters. Others may know the
    /// true names.
    static constexpr std::uint64_t made_up = std::uint64_t(1) << 63;
    /// Whoever writes such a letter at another place gives it another name. These bits tell them apart.
    static constexpr std::uint64_t place_bits = 0xffff;
    bool is_made_up() const { return (writer & made_up) != 0; }
};

/// Names what several people write for the same reason, so that they don't write it twice.
std::uint64_t common_writer(std::initializer_list<std::uint64_t> reason);

/// Letters that somebody wrote one after the other.
struct LetterRange {
    LetterName first;
    std::uint32_t end = 0; ///< the count behind the last one
    std::uint32_t size() const { return end - first.count; }
    LetterName last() const { return {first.writer, end - 1}; }
    bool operator==(const LetterRange&) const = default;
};

/// A set of names. However much somebody writes in one go takes a single range.
class LetterNames {
public:
    LetterNames() = default;
    /// Takes ranges in any order.
    explicit LetterNames(std::vector<LetterRange> ranges);

    void add(const LetterRange& letters);
    LetterNames with(const LetterNames& others) const;
    LetterNames without(const LetterNames& others) const;

    bool contains(LetterName name) const;
    /// Whether a made-up letter is here, wherever it was written.
    bool contains_anywhere(LetterName name) const;
    bool empty() const { return m_ranges.empty(); }
    std::uint64_t size() const;
    /// Sorted. There are always some letters missing between two ranges of one writer.
    const std::vector<LetterRange>& ranges() const { return m_ranges; }
    /// The first range that doesn't end before this letter.
    std::vector<LetterRange>::const_iterator find(LetterName name) const;
    bool operator==(const LetterNames&) const = default;

private:
    void append(const LetterRange& letters);

    std::vector<LetterRange> m_ranges;
};

} // namespace velmo
