#pragma once

namespace velmo {

/// Makes a finger that rests on a touch screen act like the right mouse button, in all windows.
void open_menus_by_finger();

} // namespace velmo
