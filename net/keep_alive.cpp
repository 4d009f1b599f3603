#include "net/keep_alive.h"

#include <algorithm>

namespace velmo::net {

KeepAlive::KeepAlive(const LinkTimes& times, Time now)
    : m_times(times), m_next_ping(now + times.ping_every) {}

KeepAlive::Step KeepAlive::due(Time now, std::uint64_t received) {
    if (m_deadline && now >= m_deadline->time) {
        bool silent = received == m_deadline->received;
        if (silent && m_deadline->after_ping)
            return Step::GiveUp;
        m_deadline.reset();
        m_probing = silent;
        if (silent)
            return Step::Ping;
    }
    if (now >= m_next_ping) {
        m_next_ping += m_times.ping_every;
        return Step::Ping;
    }
    return Step::Wait;
}

KeepAlive::Time KeepAlive::next() const {
    return m_deadline ? std::min(m_deadline->time, m_next_ping) : m_next_ping;
}

void KeepAlive::sent(Sent what, Time now, std::uint64_t received) {
    bool ping = what == Sent::Ping;
    if (!m_deadline)
        m_deadline = {now + (ping && !m_probing ? m_times.ping_answer : m_times.frame_answer), received,
                      ping};
    if (ping)
        m_probing = false;
}

void KeepAlive::doubt(Time now, std::uint64_t received) {
    const bool is_asked = m_deadline && m_deadline->after_ping && m_deadline->received == received;
    if (is_asked && m_deadline->time <= now + m_times.frame_answer)
        return; // the next doubt doesn't put off the end
    m_deadline.reset();
    m_next_ping = now;
    m_probing = true;
}

} // namespace velmo::net
