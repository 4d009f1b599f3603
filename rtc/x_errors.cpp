#include <utility>

#include <X11/Xlib.h>

namespace {

thread_local XErrorHandler handler = [](Display*, XErrorEvent*) { return 0; };

} // namespace

/// Xlib has a single handler of errors for the whole program. WebRTC's library sets its own now and then, and
/// ends the program if that handler is told of an error on another thread's connection, for example because a
/// window was just closed. The linker puts this function in the place of Xlib's: each thread has its own
/// handler.
extern "C" {

// NOLINTBEGIN(bugprone-reserved-identifier)
XErrorHandler __real_XSetErrorHandler(XErrorHandler chosen);

XErrorHandler __wrap_XSetErrorHandler(XErrorHandler chosen) {
    __real_XSetErrorHandler([](Display* display, XErrorEvent* error) { return handler(display, error); });
    return std::exchange(handler, chosen);
}
// NOLINTEND(bugprone-reserved-identifier)
}
