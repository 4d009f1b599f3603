#pragma once
#include "core/shared_text.h"

#include <string_view>

/// Notes by programs that don't name their letters. What such a program changed is found by comparing its
/// text, line by line, with one that it had before.
namespace velmo::notes {

/// Merges a text into the user's. Lines that both have count as the same. `before` is the text that its
/// writer had before, if it is known: only then can it be said what they deleted. New letters are named from
/// `next` on.
void merge_plain(SharedText& mine, std::u16string_view text, const SharedText* before, LetterName next);
/// Names the letters of a text after those of another one.
SharedText named(std::u16string_view text, const SharedText& like, LetterName next);

/// Names that everybody makes up alike who has the same text and receives the same copy.
LetterName names_for(std::string_view copy, std::u16string_view mine);

/// The difference between two texts, with lines that both have kept whole.
TextOp changed_lines(std::u16string_view before, std::u16string_view after);
/// The same without its deletions: the first text gets what it lacks of the second one.
TextOp added_lines(std::u16string_view before, std::u16string_view after);

} // namespace velmo::notes
