#pragma once
#include "messenger/notes/words.h"

#include <cstdint>
#include <span>

namespace velmo::notes {

inline constexpr std::size_t no_word = std::size_t(-1);

/// What may stand in another place than before. Two people may write the same word in different lines: only
/// if one version was made from the other one, it has probably moved.
enum class Moved : std::uint8_t { Lines, Words };

/// Finds out which words of two versions of a text are the same: for each word, its index in the other
/// version, or `no_word`. Lines may have changed there.
///
/// Takes no longer than a few looks at each word. If the versions differ so much, or repeat themselves so
/// often, that this isn't enough, the rest counts as different.
std::vector<std::size_t> same_words(std::span<const Word> words, std::span<const Word> others, Moved moved);

} // namespace velmo::notes
