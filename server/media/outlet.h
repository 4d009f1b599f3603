#pragma once
#include "core/bytes.h"

#include <span>

namespace velmo::forwarding {

/// Where packets for a participant are sent.
class Outlet {
public:
    virtual ~Outlet() = default;
    /// The space in front of the payload; the extension is filled in later.
    static constexpr std::size_t header_size = 20;
    virtual void send(std::span<std::uint8_t> packet) = 0;
    virtual void send_control(ByteView packet) = 0;
    /// Whether there is room for a packet of that size that was sent before, and got lost.
    virtual bool may_repeat(std::size_t size) = 0;
};

} // namespace velmo::forwarding
