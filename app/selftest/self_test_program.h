#pragma once
#include "app/start/options.h"

namespace velmo {

/// What velmo does with --selftest: shows a window that tests this PC. It touches neither the account nor the
/// data folder, except for its report, so it can run next to an open velmo. Doesn't return, because a check
/// that hangs would prevent the program from ending.
[[noreturn]] int run_self_test(int argc, char** argv, const StartOptions& options);

} // namespace velmo
