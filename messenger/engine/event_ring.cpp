#include "messenger/engine/event_ring.h"

namespace velmo {

Subscription::Subscription(std::shared_ptr<EventRing> ring, Bell bell)
    : m_ring(std::move(ring)), m_bell(std::move(bell)) {
    m_ring->add(*this);
}

Subscription::~Subscription() { m_ring->remove(*this); }

std::optional<Event> Subscription::next() { return m_ring->next(*this); }

void EventRing::send(Event event) {
    std::lock_guard lock(m_lock);
    if (m_subscriptions.empty())
        return;
    if (m_events.size() < capacity)
        m_events.push_back(std::move(event));
    else
        m_events[m_sent % capacity] = std::move(event);
    ++m_sent;
    for (auto* subscription : m_subscriptions) {
        if (std::exchange(subscription->m_waiting, false) && subscription->m_bell)
            subscription->m_bell();
    }
}

void EventRing::add(Subscription& subscription) {
    std::lock_guard lock(m_lock);
    subscription.m_position = m_sent;
    m_subscriptions.push_back(&subscription);
}

void EventRing::remove(Subscription& subscription) {
    std::lock_guard lock(m_lock);
    std::erase(m_subscriptions, &subscription);
}

std::optional<Event> EventRing::next(Subscription& subscription) {
    std::lock_guard lock(m_lock);
    auto& position = subscription.m_position;
    if (position == m_sent) {
        subscription.m_waiting = true;
        return std::nullopt;
    }
    if (m_sent - position > capacity) {
        const auto oldest = m_sent - capacity;
        return events::Refresh{.missed = oldest - std::exchange(position, oldest)};
    }
    return m_events[position++ % capacity];
}

} // namespace velmo
