#pragma once
#include "core/bytes.h"

#include <span>

namespace velmo {

/// The file of a voice note: AAC frames of 1,024 samples each, at 48,000 samples a second, in one channel.
Bytes write_m4a(std::span<const Bytes> frames);

} // namespace velmo
