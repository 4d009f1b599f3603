#pragma once
#include "messenger/event.h"

#include <functional>
#include <memory>
#include <optional>

namespace velmo {

class EventRing;

/// One receiver of the messenger's events, from the moment it subscribes. Must be used by one thread at a
/// time.
class Subscription {
public:
    /// Called on one of the messenger's threads when there are new events after next() returned none. It
    /// should only notify the receiver, for example by posting an event to the window's event loop, and must
    /// never call the messenger. It isn't called after the subscription has been destroyed.
    using Bell = std::function<void()>;

    Subscription(std::shared_ptr<EventRing> ring, Bell bell);
    ~Subscription();
    Subscription(const Subscription&) = delete;
    Subscription& operator=(const Subscription&) = delete;

    /// The next event, if there is one. A receiver that falls more than 1024 events behind gets a Refresh
    /// instead of them.
    std::optional<Event> next();

private:
    friend EventRing;
    std::shared_ptr<EventRing> m_ring;
    Bell m_bell;
    std::uint64_t m_position = 0;
    bool m_waiting = true;
};

} // namespace velmo
