#pragma once
#include <QColor>

class QWindow;

namespace velmo {

/// Sets the colour in which X11 shows a window, or a newly enlarged part of it, before it has been painted;
/// otherwise that is black. The window must exist on the desktop. Has no effect on other platforms.
void fill_until_drawn(QWindow& window, const QColor& colour);

} // namespace velmo
