#pragma once
#include "core/bytes.h"

namespace velmo {

ByteArray<32> sha256(ByteView bytes);

} // namespace velmo
