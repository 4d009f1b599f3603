#pragma once
#include "core/envelope.h"
#include "core/identity.h"

#include <cstddef>
#include <optional>

namespace velmo::groups {

/// Shortens a group's record for people who are offline, because the server doesn't store large messages for
/// them. The photo is left out first, then the names of the longest-serving members. Returns nothing for
/// other envelopes, or if nothing can be left out.
std::optional<Envelope> shortened(Envelope record, const AccountId& own, std::size_t largest);

} // namespace velmo::groups
