#pragma once

namespace velmo {

/// Writes what an input method still holds into the text where it is composed. Korean ones always hold the
/// last syllable, and buttons leave the keyboard where it is, so nobody else would do it.
void finish_composing();

/// Lets a press anywhere in a window finish it as well.
void finish_composing_by_presses();

} // namespace velmo
