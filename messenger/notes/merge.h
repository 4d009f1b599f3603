#pragma once
#include "core/text_op.h"

#include <string>
#include <string_view>

/// Joining texts of a shared note that came apart. Words are what counts, so that nobody's end up inside
/// another. Two texts of 100,000 characters take 20 ms.
namespace velmo::notes {

/// A text, and what its writer did to the one that others know.
///
/// A word that only one of two texts has is either new there, or was deleted in the other. So whoever deletes
/// a word goes on to know it, and says so to whoever gets the text.
struct Version {
    std::u16string text;
    /// Makes of the text what others know: without the new words, and with all that were deleted.
    TextOp known;

    bool operator==(const Version&) const = default;
};

/// A text of which others know every word.
Version known_version(std::u16string text);
/// The same version, now that others know it.
Version told(const Version& version);
/// What somebody made of a version that others know.
Version changed(const Version& before, std::u16string_view text);
/// The same for a text of which nobody says what was deleted: what it lacks, its writer may never have had.
Version found(const Version& before, std::u16string_view text);

/// Whether a text lacks words of another one that others know.
bool lacks_known(const Version& version, const Version& other);

/// Both texts in one: every word that either has, but for those that the other has deleted. Where they have
/// the same words in another order, the first one's counts.
Version merge(const Version& first, const Version& second);
/// The first text without what is deleted in the second one, which adds no words.
Version without_deleted(const Version& first, const Version& second);

/// Whether a text has a word that none of the others has.
bool has_new_words(std::u16string_view text, std::initializer_list<std::u16string_view> others);

/// Whether both edits insert the same word somewhere.
bool write_the_same(const TextOp& one, const TextOp& other);

/// Like textop::diff, but keeps changes in several places separate, so that they don't affect what others
/// write in between.
TextOp diff(std::u16string_view before, std::u16string_view after);

} // namespace velmo::notes
