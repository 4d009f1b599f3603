#pragma once
#include "core/letter_order.h"
#include "core/text_op.h"

#include <algorithm>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {

/// A text that several people write, together or apart. Each letter has a name, and the text knows all names
/// that it ever had. So if only one of two texts has a letter, it is new there if the other one has never had
/// it, and otherwise was deleted in the other one.
///
/// A letter is a UTF-16 unit here.
class SharedText {
public:
    /// More parts than the longest notes have. What comes from outside can't exceed it, since merging takes
    /// longer with more parts.
    static constexpr std::size_t most_parts = 30'000;

    /// How long names() may become, in bytes. Beside the longest text, they still fit into a frame.
    static constexpr std::size_t longest_names = 400'000;

    SharedText() = default;
    /// Reads a text with its names as names() wrote them. Nothing if they don't belong together.
    static std::optional<SharedText> read(std::u16string_view units, std::string_view names);
    std::string names() const { return names_since(SharedText()); }

    const std::u16string& units() const { return m_units; }
    /// Nothing's name behind the end of the text.
    LetterName name_at(std::size_t at) const;
    /// The same for many places, in rising order.
    std::vector<LetterName> names_at(std::span<const std::size_t> places) const;
    /// The names of letters that an edit of this text deletes.
    LetterNames deleted_by(const TextOp& op) const;
    /// How many ranges of names it takes to describe the text. Its length in memory depends on that, too.
    std::size_t parts() const {
        return std::max({m_parts.size(), m_seen.ranges().size(), m_order.runs().size()});
    }

    /// Whether somebody has given the letters so many writers that nobody could send the text any more.
    bool has_too_long_names() const;
    /// Whether nobody has used the names from this one on. An older copy of an account's data may be back, or
    /// somebody may have used them on purpose.
    bool is_unused(LetterName next) const;
    /// Applies an edit by somebody whose next letters are named from `next` on. Returns false if it doesn't
    /// fit the text.
    bool edit(const TextOp& op, LetterName& next);

    /// Writes letters whose names everybody has agreed on.
    void insert(std::size_t at, std::u16string_view letters, LetterName first);
    /// Adds the line break that everybody adds who writes another line behind the last one.
    void end_last_line() { separate(m_units.size(), u'\n', true); }
    void erase(const LetterNames& letters);
    /// Adds all letters of another text, also those that were deleted here.
    void add_all_of(const SharedText& other);
    /// Whether another text lacks letters whose names were made up here.
    bool has_made_up_for(const SharedText& other) const;
    /// All names that were ever here, those that were made up without their places.
    LetterNames seen_anywhere() const;
    const LetterNames& letters() const { return m_letters; }
    const LetterNames& seen() const { return m_seen; }

    /// Takes in another text, and returns what that changed here. Words that were written apart stay apart.
    /// Nothing happens if the names contradict each other, which somebody must have done on purpose.
    std::optional<TextOp> merge(const SharedText& other);
    /// Only deletes what was deleted in the other text.
    TextOp delete_as(const SharedText& other);
    /// Whether a text has everything that this one has, and knows of everything that was deleted here.
    bool is_known_to(const SharedText& other) const;
    /// Whether merging two texts into this one has put spaces between words.
    bool is_more_than(const SharedText& one, const SharedText& other) const {
        return !m_letters.without(one.m_seen).without(other.m_seen).empty();
    }
    /// Letters that were never in this text, and mustn't come into it.
    void refuse(const LetterNames& letters) { m_seen = m_seen.with(letters); }

    /// The edit that turns this text into a later one, and the names for it.
    std::optional<TextOp> edit_to(const SharedText& later) const;
    std::string names_since(const SharedText& earlier) const;
    /// Applies such an edit. Returns false, and changes nothing, if the two don't belong together, or if the
    /// text would have too many parts.
    bool apply(const TextOp& op, std::string_view names);
    /// A text on the way to a later one, with at most this many more letters, or with fewer deleted parts.
    /// New letters end with a whole line if possible.
    SharedText towards(const SharedText& later, std::size_t most) const;

private:
    struct Comparison;
    struct NewNames {
        LetterNames seen, letters; ///< those that are in the text are in both
        LetterOrder order;
    };
    static std::optional<NewNames> read_names(std::string_view names);

    std::pair<LetterRange, std::size_t> part_at(std::size_t at) const;
    std::optional<LetterPlace> place_at(std::size_t at, std::size_t removed, std::u16string_view inserted,
                                        LetterName next) const;
    void write(std::size_t at, std::size_t removed, std::u16string_view inserted, LetterName& next);
    void replace(std::size_t at, std::size_t removed, std::u16string_view inserted,
                 const LetterRange& letters, const std::optional<LetterPlace>& run);
    bool apply(const TextOp& op, const NewNames& names);
    bool apply_simply(const TextOp& op, const NewNames& names);
    std::optional<TextOp> take_in(const SharedText& other);
    bool goes_on(const LetterOrder& order) const;
    LetterNames given_other_names(const SharedText& other) const;
    void keep_words_apart(const SharedText& one, const SharedText& other);
    void separate(std::size_t at, char16_t space, bool again = false);
    std::size_t split_at(std::size_t at);

    std::u16string m_units;
    std::vector<LetterRange> m_parts; ///< the names of the units, in the same order
    LetterNames m_letters;            ///< the same names
    LetterNames m_seen;               ///< all names that were ever in this text
    LetterOrder m_order;              ///< where these letters stand
};

} // namespace velmo
