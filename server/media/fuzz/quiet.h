#pragma once
#include "server/media/quiet_library.h"

/// Called once before the first input. Otherwise the library's output would hide what matters.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    velmo::forwarding::quiet_library();
    return 0;
}
