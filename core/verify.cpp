#include "core/verify.h"

#include <cstdio>
#include <cstdlib>

namespace velmo {

void verification_failed(const char* condition, const char* file, int line) {
    std::fprintf(stderr, "%s:%d: verification failed: %s\n", file, line, condition);
    std::abort();
}

} // namespace velmo
