#pragma once

namespace velmo::rtc {

/// By default, Xlib ends the program over any error, for example because a window was closed while its
/// picture was being taken. From now on, errors are ignored unless the thread that they occur on handles
/// them.
void survive_x_errors();

} // namespace velmo::rtc
