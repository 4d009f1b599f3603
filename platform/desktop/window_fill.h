#pragma once
#include <QColor>

class QWindow;

namespace velmo {

/// X11 shows a window before its first picture is there, and what has been added to it before the next one:
/// in this colour instead of black. The window must exist on the desktop. Nothing happens elsewhere.
void fill_until_drawn(QWindow& window, const QColor& colour);

} // namespace velmo
