#pragma once
#include "net/tasks.h"

#include <boost/asio/posix/stream_descriptor.hpp>

namespace velmo::net {

/// Notices what may end connections without a word to us: the PC has slept, during which our timers stand
/// still, or has lost one of its addresses.
class Interruptions {
public:
    explicit Interruptions(const asio::any_io_executor& executor);

    /// Waits for the next one. Where the system doesn't tell, none ever comes.
    asio::awaitable<void> next();

private:
    asio::awaitable<void> clock_jumps();
    asio::awaitable<void> address_goes();

    asio::posix::stream_descriptor m_clock;
    asio::posix::stream_descriptor m_addresses;
};

} // namespace velmo::net
