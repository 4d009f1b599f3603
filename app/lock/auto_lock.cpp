#include "app/lock/auto_lock.h"

#include <ctime>
#include <utility>

namespace velmo {
namespace {

/// Uses a clock that keeps running while the PC sleeps.
std::chrono::nanoseconds since_start() {
    std::timespec now{};
    ::clock_gettime(CLOCK_BOOTTIME, &now);
    return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}

} // namespace

AutoLock::Decision AutoLock::decide(Event event, const Situation& situation) {
    if (event == Event::Back)
        return come_back(situation);
    if (!situation.pin || situation.locked || situation.in_call)
        return {};
    if (event == Event::Hidden)
        return {.lock = situation.secret_account};
    if (situation.timing == LockTiming::OneMinute && !m_away_since)
        m_away_since = since_start();
    m_locked_while_away = situation.timing == LockTiming::Immediately;
    return {.lock = m_locked_while_away};
}

AutoLock::Decision AutoLock::come_back(const Situation& situation) {
    const auto since = std::exchange(m_away_since, {});
    const bool locked_while_away = std::exchange(m_locked_while_away, false);
    if (situation.locked)
        return {.come_forward = locked_while_away};
    const bool lock = situation.pin && !situation.in_call && situation.timing == LockTiming::OneMinute &&
                      since && since_start() - *since >= std::chrono::minutes(1);
    return {.lock = lock, .come_forward = lock};
}

void AutoLock::let_time_pass(std::chrono::seconds time) {
    if (m_away_since)
        *m_away_since -= time;
}

} // namespace velmo
