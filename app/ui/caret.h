#pragma once

namespace velmo {

/// Lets the caret of all text fields blink for ten seconds after the last key or click, and then stand still:
/// each blink wakes the processor and draws the window.
void rest_the_caret();

} // namespace velmo
