#pragma once
#include "messenger/subscription.h"

#include <mutex>
#include <vector>

namespace velmo {

/// Stores the latest events for all receivers, each of which reads at its own position. Sending never waits
/// for a receiver.
class EventRing {
public:
    static constexpr std::size_t capacity = 1024;

    void send(Event event);

private:
    friend Subscription;
    void add(Subscription& subscription);
    void remove(Subscription& subscription);
    std::optional<Event> next(Subscription& subscription);

    std::mutex m_lock;
    std::vector<Event> m_events; ///< the event with number n is at index n % capacity
    std::uint64_t m_sent = 0;
    std::vector<Subscription*> m_subscriptions;
};

} // namespace velmo
