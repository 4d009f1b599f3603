#pragma once
#include "core/identity.h"
#include "core/room.h"
#include "net/link_settings.h"
#include "rtc/ongoing_call.h"
#include "rtc/signaling_frames.h"

#include <boost/asio/any_io_executor.hpp>

namespace velmo::rtc {

struct CallSetup {
    std::string server; ///< the account server's full WebSocket address
    Room room;
    CallMedia media{};
    ScreenQuality quality{};
    /// Our account. Without it, we stay anonymous.
    std::optional<Identity> identity{};
    std::string name{};
    JoinProof sponsor{};           ///< asks the server for a relay
    std::filesystem::path files{}; ///< a folder that is used only for files received from others
    /// For reading and writing files; if there is none, the call's own threads are used.
    boost::asio::any_io_executor workers{};
    LinkSettings link{};
};

/// Joins a call of up to four people, whose PCs are connected directly.
std::unique_ptr<OngoingCall> join_direct_call(const boost::asio::any_io_executor& executor, CallSetup setup,
                                              CallListener listener);

} // namespace velmo::rtc
