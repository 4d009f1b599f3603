#pragma once
#include "core/shared_text.h"

/// Texts by programs that don't name letters. What their writers did is found word by word. That can't be
/// exact.
namespace velmo::notes {

/// A text without names, and what its writer knew.
struct UnnamedText {
    std::u16string units;
    TextOp known;         ///< leads to the text that others had before
    std::uint64_t writer; ///< names the new letters, so that everybody names them alike
};

/// What such programs need to know of a text: the edit that leads to what others were told.
TextOp edit_to_told(const SharedText& text, const SharedText& told);

/// Does to a text what the writer of another one did. `told` has everything that others were told, also what
/// was deleted since. Returns whether the other text then lacks something.
bool take_unnamed(SharedText& text, const SharedText& told, const UnnamedText& theirs);

} // namespace velmo::notes
