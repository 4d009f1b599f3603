#include "rtc/x_errors.h"

#include <dlfcn.h>
#include <utility>

#include <X11/Xlib.h>

namespace {

int ignore(Display*, XErrorEvent*) { return 0; }
thread_local XErrorHandler handler = ignore;

} // namespace

/// Xlib has a single handler of errors for the whole program. WebRTC's library, Qt, GTK and Mesa each set
/// their own for a moment and then restore what they found, on several threads at once. So errors would reach
/// the wrong one, and WebRTC's ends the program if that happens. All of them find this function in place of
/// Xlib's: each thread has its own handler.
extern "C" XErrorHandler XSetErrorHandler(XErrorHandler chosen) {
    using Set = XErrorHandler (*)(XErrorHandler);
    static const auto set = reinterpret_cast<Set>(::dlsym(RTLD_NEXT, "XSetErrorHandler"));
    set([](Display* display, XErrorEvent* error) { return handler(display, error); });
    return std::exchange(handler, chosen ? chosen : ignore);
}

void velmo::rtc::survive_x_errors() { [[maybe_unused]] static const auto former = XSetErrorHandler(ignore); }
