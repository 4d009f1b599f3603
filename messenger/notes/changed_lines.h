#pragma once
#include "core/text_op.h"

/// Finds out what somebody changed in a text without names, line by line.
namespace velmo::notes {

/// The difference between two texts, with lines that both have kept whole.
TextOp changed_lines(std::u16string_view before, std::u16string_view after);
/// The same without its deletions: the first text gets what it lacks of the second one.
TextOp added_lines(std::u16string_view before, std::u16string_view after);

} // namespace velmo::notes
