#pragma once
#include "net/tls.h"

#include <chrono>
#include <functional>

namespace velmo {

/// The times by which the link lives. Only tests use others.
struct LinkTimes {
    using Duration = std::chrono::milliseconds;

    Duration connect = std::chrono::seconds(15);   ///< from the name's look-up to the open WebSocket
    Duration first_wait = std::chrono::seconds(1); ///< before connecting again; doubles with each failure
    Duration longest_wait = std::chrono::seconds(10);
    Duration ping_every = std::chrono::seconds(25);
    Duration ping_answer = std::chrono::seconds(10); ///< for the first byte after a ping
    Duration frame_answer = std::chrono::seconds(5); ///< for the first byte after a frame, before a ping asks
    Duration write = std::chrono::seconds(30);       ///< until one frame has left
    Duration farewell = std::chrono::seconds(1);     ///< for a server that fell silent to take its leave
    Duration gather_acks = std::chrono::milliseconds(100);
};

struct LinkSettings {
    /// Asked for each connection that is to be encrypted. Reading the web's roots takes a while, so it isn't
    /// done before.
    std::function<std::shared_ptr<TlsConfig>()> tls = net::tls_config;
    LinkTimes times;
};

} // namespace velmo
