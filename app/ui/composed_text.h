#pragma once

namespace velmo {

/// Writes the text that an input method is still composing into its field. Korean input methods always hold
/// back the last syllable, and buttons don't take the focus, so nothing else would finish it.
void finish_composing();

/// Calls finish_composing() whenever the user presses anywhere in a window, and before a window loses the
/// keyboard or closes.
void finish_composing_in_time();

} // namespace velmo
