#pragma once
#include "core/shared_text.h"
#include "messenger/notes/words.h"

namespace velmo::notes {

/// The letters of words that are to be deleted, with the blanks beside them, and with their lines if nothing
/// that is `there` is left in them. Empty lines between two such lines go as well if they are among `blanks`.
LetterNames letters_of(const SharedText& text, const LetterNames& there, Words words,
                       const LetterNames& blanks = {});

} // namespace velmo::notes
