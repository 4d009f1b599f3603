#pragma once
#include "net/tls.h"

#include <chrono>
#include <functional>

namespace velmo {

/// The timing of the link. Only tests change it.
struct LinkTimes {
    using Duration = std::chrono::milliseconds;

    Duration connect = std::chrono::seconds(15);   ///< from looking up the name to the open WebSocket
    Duration first_wait = std::chrono::seconds(1); ///< before reconnecting; doubles with each failure
    Duration longest_wait = std::chrono::seconds(10);
    Duration ping_every = std::chrono::seconds(25);
    Duration ping_answer = std::chrono::seconds(10); ///< until the first byte after a ping
    /// Until the first byte after a frame; then a ping is sent.
    Duration frame_answer = std::chrono::seconds(5);
    Duration write = std::chrono::seconds(30);   ///< until a frame has been sent
    Duration farewell = std::chrono::seconds(1); ///< for a server that fell silent to confirm the end
    Duration gather_acks = std::chrono::milliseconds(100);
};

struct LinkSettings {
    /// Called for each encrypted connection, and not earlier, because reading the certificate authorities
    /// takes a while.
    std::function<std::shared_ptr<TlsConfig>()> tls = net::tls_config;
    LinkTimes times;
};

} // namespace velmo
