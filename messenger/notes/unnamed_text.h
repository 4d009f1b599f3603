#pragma once
#include "core/shared_text.h"
#include "messenger/notes/same_words.h"

#include <memory>
#include <optional>

/// Texts by programs that don't name their letters. A word of such a text is the user's if it stands in the
/// same line, and what its writer did is then done to the user's text.
namespace velmo::notes {

using ToldTexts = std::vector<std::shared_ptr<const SharedText>>;

/// Does to a text what the writer of another one did. `known` leads from their text to the one that others
/// know, as far as they say. `told` are the texts that everybody was told. New letters are named after the
/// copy, so that everybody gives them the same names.
void take_unnamed(SharedText& mine, const ToldTexts& told, std::u16string_view theirs,
                  const std::optional<TextOp>& known, std::uint64_t writer);

/// Leads from a text to the one that others know, which has everything that was deleted here and nothing that
/// is new. Programs that don't name letters need this to merge a copy.
std::optional<TextOp> edit_to_known(const SharedText& text, const ToldTexts& told);

/// What both have under different names, because somebody had to make some up, stays only once.
void drop_twins(SharedText& mine, SharedText& theirs);

/// Whether two texts only differ in their blanks.
bool reads_like(std::u16string_view one, std::u16string_view other);

} // namespace velmo::notes
