#pragma once
#include "core/room.h"
#include "messenger/engine/async.h"
#include "messenger/error.h"

#include <functional>

namespace velmo {
class MessengerState;
namespace rtc {
class OngoingCall;
}
} // namespace velmo

/// Calls that are held on the server: their rooms, and what the host of one may do there.
namespace velmo::calls {

/// Opens a room in the user's name. Offline without an answer, and Server with the word of a refusal.
awaitable<Result<>> open_room(std::shared_ptr<MessengerState> state, Room room);

/// Does something in the call that the user hosts. NoCall when there is none, and NotAllowed in any other.
Result<> as_host(MessengerState& state, const std::function<void(rtc::OngoingCall&)>& work);

} // namespace velmo::calls
