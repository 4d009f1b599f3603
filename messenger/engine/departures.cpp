#include "messenger/engine/departures.h"

#include "store/store.h"

#include <limits>

namespace velmo {

Departures::Departures(Store& store)
    : m_last_of_earlier_runs(store
                                 .read([](sqlite::Connection& db) {
                                     return db.one<std::int64_t>("SELECT coalesce(max(seq), 0) FROM outbox");
                                 })
                                 .value_or(std::numeric_limits<std::int64_t>::max())) {}

void Departures::mark_unanswered(const std::string& message) {
    std::lock_guard lock(m_choosing);
    m_begun[message].missed = true;
}

void Departures::mark_refused(const std::string& message) {
    std::lock_guard lock(m_choosing);
    const auto found = m_begun.find(message);
    if (found != m_begun.end() && --found->second.awaited <= 0 && !found->second.missed)
        m_begun.erase(found);
}

void Departures::mark_accepted(const std::string& message) {
    std::lock_guard lock(m_choosing);
    m_begun.erase(message);
}

} // namespace velmo
