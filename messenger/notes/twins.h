#pragma once
#include "core/shared_text.h"

namespace velmo::notes {

/// Names letters that have none. Everybody who has the same text from the same time names them alike. Older
/// names are smaller.
std::uint64_t made_up_writer(std::string_view text, std::int64_t time);

/// The same text, whose letters have new names. Everybody who has it gives them the same ones.
SharedText renamed(const SharedText& text);
/// The same text, as if somebody had written all of it again. Of what was ever deleted, it only remembers
/// these letters. Otherwise, there would be more and more over the years.
SharedText rewritten(const SharedText& text, const LetterNames& deleted);

/// Two people may have got the same words in different ways, and made up their names. Leaves such words only
/// in one of both texts: everybody keeps the smaller name.
void drop_twins(SharedText& one, SharedText& other);
/// Call this before two texts are merged. If they contradict each other, both get new names. Then drops
/// twins.
void reconcile(SharedText& one, SharedText& other);

} // namespace velmo::notes
