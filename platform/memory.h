#pragma once

namespace velmo {

/// Returns freed memory to the system. For programs that process files and pictures in large pieces, whose
/// memory the C library would otherwise keep.
void give_back_large_buffers();

/// Makes threads ask the system for more memory once in a while, not for every few kilobytes.
void take_memory_in_large_pieces();

} // namespace velmo
