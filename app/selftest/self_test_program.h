#pragma once
#include "app/start/options.h"

namespace velmo {

/// What velmo is with --selftest: one window that tries out this PC. It leaves the account alone, and the
/// data folder but for its report, so that it may run beside an open velmo. Doesn't return: a check that
/// hangs would hold up the program's end.
[[noreturn]] int run_self_test(int argc, char** argv, const StartOptions& options);

} // namespace velmo
