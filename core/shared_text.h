#pragma once
#include "core/letter_order.h"
#include "core/text_op.h"

#include <optional>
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
    SharedText() = default;
    /// Reads a text with its names as names() wrote them. Nothing if they don't belong together. They may
    /// stand beside letters of a text that is `known`.
    static std::optional<SharedText> read(std::u16string_view units, std::string_view names,
                                          const LetterOrder& known = {});
    std::string names() const;

    const std::u16string& units() const { return m_units; }
    const LetterNames& letters() const { return m_letters; }
    const LetterNames& seen() const { return m_seen; }
    /// Nothing's name behind the end of the text.
    LetterName name_at(std::size_t at) const;
    std::vector<LetterName> letter_names() const;
    /// Whether so many people have written here, in so many places, that the text can hardly be sent any
    /// more.
    bool is_too_scattered() const;

    /// Whether nobody has used the names from this one on. An older copy of an account's data may be back, or
    /// somebody may have used them on purpose.
    bool is_unused(LetterName next) const;
    /// Applies an edit by somebody whose next letters are named from `next` on. Returns false if it doesn't
    /// fit the text.
    bool edit(const TextOp& op, LetterName& next);
    /// Writes letters with made-up names, which also depend on where they are written.
    void insert(std::size_t at, std::u16string_view letters, LetterName first);
    void erase(const LetterNames& letters);

    /// Takes in another text, and returns what that changed here. Words that were written apart stay apart.
    ///
    /// The order in which texts are merged doesn't matter, nor does it if one arrives twice. Even if somebody
    /// sends names that can't be true, everybody ends with the same text.
    TextOp merge(const SharedText& other);
    /// Whether letters with the same names are the same ones, and in the same order. Otherwise somebody has
    /// used a name twice, perhaps with an older copy of an account's data, or made up where letters stand.
    bool agrees_with(const SharedText& other) const;
    /// Whether a text has everything that this one has, and knows of everything that was deleted here.
    bool is_known_to(const SharedText& other) const;

    /// Both texts, with everything that was deleted in one of them, and with spaces between words that never
    /// stood beside each other.
    SharedText with_all_of(const SharedText& other) const;

    /// The edit that turns this text into another one.
    TextOp edit_to(const SharedText& later) const;
    /// The same for somebody who only sees the text.
    TextOp change_to(const SharedText& later) const {
        return m_units == later.m_units ? textop::diff(m_units, m_units) : edit_to(later);
    }
    /// What only this text has, and the names of what it lacks.
    SharedText since(const SharedText& earlier) const;
    /// Applies an edit with the names that since() gave. Returns false, and changes nothing, if the two don't
    /// belong together.
    bool apply(const TextOp& op, std::string_view names);
    /// A text on the way to a later one, with at most this many more letters. These end with a whole line if
    /// possible.
    SharedText towards(const SharedText& later, std::size_t most) const;

private:
    std::optional<LetterPlace> place_at(std::size_t at, bool replaces, std::u16string_view inserted,
                                        LetterName next) const;
    void write(std::size_t at, std::size_t removed, std::u16string_view inserted, LetterName& next);
    std::size_t split_at(std::size_t at);
    bool join(const SharedText& other);
    void keep_words_apart(const SharedText& one, const SharedText& other);

    std::u16string m_units;
    std::vector<LetterRange> m_parts; ///< the names of the units, in the same order
    LetterNames m_letters;            ///< the same names
    LetterNames m_seen;               ///< all names that were ever in this text
    LetterOrder m_order;              ///< where these letters stand
};

} // namespace velmo
