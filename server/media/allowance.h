#pragma once
#include "server/media/time.h"

#include <algorithm>

namespace velmo::forwarding {

/// Limits a rate to a certain amount per second. One second's worth can be used at once.
class Allowance {
public:
    explicit Allowance(double per_second) : m_per_second(per_second), m_left(per_second) {}

    void change(double per_second) { m_per_second = per_second; }

    /// Returns false if it is used up.
    bool spend(double amount, Time now) {
        const std::chrono::duration<double> passed = now - m_last;
        m_left = std::min(m_per_second, m_left + passed.count() * m_per_second);
        m_last = now;
        if (m_left < amount)
            return false;
        m_left -= amount;
        return true;
    }

private:
    double m_per_second;
    double m_left;
    Time m_last = Clock::now();
};

} // namespace velmo::forwarding
