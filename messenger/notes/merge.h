#pragma once
#include "core/text_op.h"

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

/// Joining versions of a shared note that came apart while a link was down. Words are what counts, so that
/// nobody's end up inside another. Two versions of 100,000 characters take 0.2 s.
namespace velmo::notes {

/// Joins two texts that both come from `common`: what either side wrote is in it, and what either side
/// deleted is not. At one place both sides' words stand one after the other; only what one side wrote there,
/// and the other as well, is in it once. Either side gets the same.
std::u16string merge(std::u16string_view common, std::u16string_view mine, std::u16string_view theirs);
/// What both come from when an edit of `common` may have got to the other side, and nobody says so: what
/// `theirs` has of it was there before.
std::u16string with_arrived(std::u16string_view common, std::u16string_view edited,
                            std::u16string_view theirs);

/// The words of one text that stand in the other too, in the same order, also when they have grown there.
std::u16string shared(std::u16string_view before, std::u16string_view after);
/// The same with those that stand in any of several texts.
std::u16string shared(std::u16string_view before, const std::vector<std::u16string_view>& later);

/// Whether every word of one text stands in the other as well, in whatever order.
bool has_all_words(std::u16string_view text, std::u16string_view of);

/// Whether both edits insert the same word somewhere.
bool write_the_same(const TextOp& one, const TextOp& other);

/// Like textop::diff, but keeps changes in several places separate, so that they don't affect what others
/// write in between.
TextOp diff(std::u16string_view before, std::u16string_view after);

} // namespace velmo::notes
