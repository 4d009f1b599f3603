#include "platform/tests/disk_faults.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/types.h>
#include <unistd.h>

namespace velmo::disk_faults {

namespace {

std::atomic<int> steps_left = -1; ///< steps until the fault; negative if none is arranged
std::atomic<bool> reached = false;
Fault arranged = Fault::Once;
int error_number = 0;

bool fails() {
    if (reached && arranged == Fault::Error) {
        errno = error_number;
        return true;
    }
    if (steps_left < 0)
        return false;
    if (steps_left > 0) {
        --steps_left;
        return false;
    }
    steps_left = -1;
    reached = true;
    if (arranged == Fault::Death)
        ::raise(SIGKILL);
    errno = error_number;
    return true;
}

template <class... Arguments> long call(long number, Arguments... arguments) {
    return fails() ? -1 : ::syscall(number, arguments...);
}

} // namespace

void arrange(Fault fault, int step, int number) {
    arranged = fault;
    error_number = number;
    reached = false;
    steps_left = step;
}

bool clear() {
    steps_left = -1;
    return reached.exchange(false);
}

} // namespace velmo::disk_faults

// The program's own definitions take precedence over those of the C library.
using velmo::disk_faults::call;

extern "C" {
ssize_t write(int file, const void* bytes, size_t size) {
    struct stat found{};
    bool on_disk = ::fstat(file, &found) == 0 && S_ISREG(found.st_mode); // not a pipe or a socket
    return on_disk ? call(SYS_write, file, bytes, size) : ::syscall(SYS_write, file, bytes, size);
}
int fsync(int file) { return static_cast<int>(call(SYS_fsync, file)); }
int fdatasync(int file) { return static_cast<int>(call(SYS_fdatasync, file)); }
int rename(const char* from, const char* to) noexcept { return static_cast<int>(call(SYS_rename, from, to)); }
int unlink(const char* path) noexcept { return static_cast<int>(call(SYS_unlink, path)); }
int unlinkat(int folder, const char* path, int flags) noexcept {
    return static_cast<int>(call(SYS_unlinkat, folder, path, flags));
}
int rmdir(const char* path) noexcept { return static_cast<int>(call(SYS_rmdir, path)); }
int mkdir(const char* path, mode_t mode) noexcept { return static_cast<int>(call(SYS_mkdir, path, mode)); }
}
