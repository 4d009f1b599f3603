#include <cerrno>
#include <pthread.h>

/// The library calls this in place of pthread_setschedparam(), see CMakeLists.txt. For users who may do so,
/// it would run its encoders and decoders in real time: on a busy PC, these would keep its other threads from
/// reading the network, and packets would be lost.
extern "C" int __wrap_pthread_setschedparam(pthread_t, int, const sched_param*) { // NOLINT: the linker's name
    return EPERM;
}
