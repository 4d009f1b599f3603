#pragma once
#include "messenger/operation.h"

#include <cstdint>
#include <optional>

namespace velmo {

class Messenger;

namespace operations {

/// Lets the account's data grow by so many bytes and no more, as on a drive that is nearly full, until the
/// messenger ends. None lifts the limit.
Operation<> limit_storage(Messenger& messenger, std::optional<std::uint64_t> bytes);

} // namespace operations
} // namespace velmo
