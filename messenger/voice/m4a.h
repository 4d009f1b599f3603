#pragma once
#include "core/bytes.h"

#include <span>

namespace velmo {

/// The file format of voice notes: AAC frames of 1,024 samples each, at 48,000 samples per second, in one
/// channel.
Bytes write_m4a(std::span<const Bytes> frames);

} // namespace velmo
