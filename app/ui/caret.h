#pragma once

namespace velmo {

/// Makes the caret in all text fields stop blinking ten seconds after the last key or click, because each
/// blink wakes up the processor and redraws the window.
void rest_the_caret();

} // namespace velmo
