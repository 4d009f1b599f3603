#pragma once
#include <chrono>

class QObject;

namespace velmo {

/// Keeps one press too many from deciding anything, in all windows:
///
/// - An Enter or Space that is held acts once. In a text they repeat what they write.
/// - A button that has come under the pointer or the keyboard by itself takes no press for a moment: whoever
///   pressed meant what was there before.
///
/// For as long as the owner lives.
void guard_presses(QObject& owner, std::chrono::milliseconds moment = std::chrono::milliseconds(300));

} // namespace velmo
