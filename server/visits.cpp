/*
 * Each Visit enters and removes itself, and after end_all() the last one to go calls its callback.
 */
#include "server/visits.h"

namespace velmo::server {

void Visits::end_all(std::function<void()> done) {
    if (m_open.empty())
        return done();
    m_done = std::move(done);
    // No `end` may destroy a Visit right away, as that would change m_open during the loop.
    for (auto* visit : m_open)
        visit->m_end();
}

Visit::Visit(Visits& visits, std::function<void()> end) : m_visits(visits), m_end(std::move(end)) {
    m_visits.m_open.insert(this);
    if (m_visits.m_done)
        m_end();
}

Visit::~Visit() {
    m_visits.m_open.erase(this);
    if (m_visits.m_done && m_visits.m_open.empty())
        m_visits.m_done();
}

} // namespace velmo::server
