#include "platform/memory.h"

#include <malloc.h>

namespace velmo {

void give_back_large_buffers() {
    constexpr int large = 256 << 10;
    mallopt(M_MMAP_THRESHOLD, large);
}

void take_memory_in_large_pieces() {
    constexpr int piece = 4 << 20;
    mallopt(M_TOP_PAD, piece);
}

} // namespace velmo
