#pragma once

namespace velmo {

/// For programs through whose memory files and pictures pass in large pieces. The C library would keep what
/// they took.
void give_back_large_buffers();

} // namespace velmo
