#pragma once
#include "messenger/event.h"

#include <functional>
#include <memory>
#include <optional>

namespace velmo {

class EventRing;

/// One receiver of the messenger's events, from the moment it subscribed. Used by one thread at a time.
class Subscription {
public:
    /// Rung by one of the messenger's threads when there are events again after next() had none. It may only
    /// pass the word on, as by posting an event to the window's own loop, and never call into the messenger.
    /// It isn't rung any more once the subscription is gone.
    using Bell = std::function<void()>;

    Subscription(std::shared_ptr<EventRing> ring, Bell bell);
    ~Subscription();
    Subscription(const Subscription&) = delete;
    Subscription& operator=(const Subscription&) = delete;

    /// The next event, or none for now. Whoever falls more than 1024 events behind gets a Refresh in their
    /// place.
    std::optional<Event> next();

private:
    friend EventRing;
    std::shared_ptr<EventRing> m_ring;
    Bell m_bell;
    std::uint64_t m_position = 0;
    bool m_waiting = true;
};

} // namespace velmo
