#pragma once

namespace velmo {

/// Returns freed memory to the system. For programs that process files and pictures in large pieces, whose
/// memory the C library would otherwise keep.
void give_back_large_buffers();

} // namespace velmo
