#pragma once
#include "messenger/operation.h"

#include <cstdint>
#include <optional>

namespace velmo {

class Messenger;

namespace operations {

/// Simulates a drive that is nearly full: the account's data can only grow by this many bytes until the
/// messenger ends. Nothing removes the limit.
Operation<> limit_storage(Messenger& messenger, std::optional<std::uint64_t> bytes);

} // namespace operations
} // namespace velmo
