#pragma once
#include "core/room.h"
#include "net/link_settings.h"
#include "rtc/ongoing_call.h"
#include "rtc/signaling_frames.h"

#include <boost/asio/any_io_executor.hpp>

namespace velmo::rtc {

struct ServerCallSetup {
    std::string server; ///< the account server's full WebSocket address
    Room room;
    CallMedia media{};
    ScreenQuality quality{};
    std::string name{}; ///< the name that the others see; may be empty
    JoinProof host{};   ///< proves that the call is ours
    LinkSettings link{};
};

/// Joins a call of up to twenty people through a media server, which can't hear or see them.
std::unique_ptr<OngoingCall> join_server_call(const boost::asio::any_io_executor& executor,
                                              ServerCallSetup setup, CallListener listener);

} // namespace velmo::rtc
