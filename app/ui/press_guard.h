#pragma once
#include <chrono>

class QObject;

namespace velmo {

/// Ignores presses that the user didn't intend, in all windows:
///
/// - Holding Enter or Space triggers something only once. In a text they still repeat what they write.
/// - A button that has appeared under the pointer or got the focus by itself ignores presses for a moment,
///   because the user meant what was there before.
///
/// This works for as long as the owner exists.
void guard_presses(QObject& owner, std::chrono::milliseconds moment = std::chrono::milliseconds(300));

} // namespace velmo
