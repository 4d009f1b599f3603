#pragma once
#include "core/bytes.h"

#include <string>

namespace velmo {

/// The number that two people compare to make sure that nobody is intercepting their messages: 45 digits in
/// five groups, the same on both sides. It is derived from their X25519 keys, in either order.
std::string safety_number(ByteView one_key, ByteView other_key);

} // namespace velmo
