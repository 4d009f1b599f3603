#pragma once
#include "core/text_op.h"

#include <string>
#include <string_view>

/// Merges texts of a shared note that were edited separately. This works word by word, so that nobody's text
/// ends up inside somebody else's word. For two texts of 100,000 characters, it takes 20 ms.
namespace velmo::notes {

/// A text, together with what its writer did to the text that others know.
///
/// If only one of two texts has a word, it is either new there or was deleted in the other one. To tell these
/// apart, somebody who deletes a word remembers it, and includes it when sending the text.
struct Version {
    std::u16string text;
    /// Turns the text into the one that others know: removes the new words and adds the deleted ones.
    TextOp known;

    bool operator==(const Version&) const = default;
};

/// A text that others know completely.
Version known_version(std::u16string text);
/// The same version, now that others know it.
Version told(const Version& version);
/// The result of changing a version that others know.
Version changed(const Version& before, std::u16string_view text);
/// The same for a text that comes without its deleted words. Words that are missing in it may never have been
/// there.
Version found(const Version& before, std::u16string_view text);

/// How many deleted words a version remembers. A place where some were costs as much as several words.
std::size_t count_deleted(const Version& version);

/// Whether a text lacks words of another one that others know.
bool lacks_known(const Version& version, const Version& other);

/// Merges two texts: the result has every word of either text, except for those that the other one has
/// deleted. If the same words are in a different order, that of the first text counts.
Version merge(const Version& first, const Version& second);
/// The first text without the words that the second one has deleted. Adds no words.
Version without_deleted(const Version& first, const Version& second);

/// Whether a text has a word that none of the others has.
bool has_new_words(std::u16string_view text, std::initializer_list<std::u16string_view> others);

/// Whether both edits insert the same word somewhere.
bool write_the_same(const TextOp& one, const TextOp& other);

/// Like textop::diff, but keeps changes in several places separate, so that they don't affect what others
/// write in between.
TextOp diff(std::u16string_view before, std::u16string_view after);

} // namespace velmo::notes
