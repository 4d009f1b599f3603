#pragma once
#include "core/envelope.h"
#include "core/identity.h"

#include <cstddef>
#include <optional>

namespace velmo::groups {

/// A group's record with less in it, for people who are offline: the server keeps no large messages for them.
/// The photo goes first, then the names of those who have been there for longest. None for other envelopes,
/// and when nothing can be left out.
std::optional<Envelope> shortened(Envelope record, const AccountId& own, std::size_t largest);

} // namespace velmo::groups
