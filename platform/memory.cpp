#include "platform/memory.h"

#include <malloc.h>

namespace velmo {

void give_back_large_buffers() {
    constexpr int large = 256 << 10;
    mallopt(M_MMAP_THRESHOLD, large);
}

} // namespace velmo
