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

/// Calls that are hosted on the server: their rooms, and what the host may do there.
namespace velmo::calls {

/// Opens a room in the user's name. Fails with Offline if there is no answer, and with Server and a reason if
/// it is refused.
awaitable<Result<>> open_room(std::shared_ptr<MessengerState> state, Room room);

/// Does something in the call that the user hosts. Fails with NoCall if there is no call, and with NotAllowed
/// if somebody else hosts it.
Result<> as_host(MessengerState& state, const std::function<void(rtc::OngoingCall&)>& work);

} // namespace velmo::calls
