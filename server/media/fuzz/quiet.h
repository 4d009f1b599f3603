#pragma once
#include "server/media/quiet_library.h"

/// Called once before the first input. Nobody would find what matters between the library's lines.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    velmo::forwarding::quiet_library();
    return 0;
}
