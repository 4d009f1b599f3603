#pragma once
#include "messenger/own_account.h"

#include <chrono>
#include <optional>

namespace velmo {

/// Decides when velmo locks itself: when the screen is locked, the PC goes to sleep, or its window is closed.
class AutoLock {
public:
    enum class Event {
        Away,   ///< the screen was locked, or the PC is going to sleep
        Back,   ///< neither applies any more
        Hidden, ///< the user closed the window, and velmo continues in the tray
    };
    struct Situation {
        bool pin = false; ///< without one, it couldn't be unlocked
        bool locked = false;
        bool in_call = false;
        bool secret_account = false; ///< it is open
        LockTiming timing = LockTiming::Immediately;
    };
    struct Decision {
        bool lock = false;
        bool come_forward = false; ///< so that the user finds the lock screen on returning
        bool operator==(const Decision&) const = default;
    };

    Decision decide(Event event, const Situation& situation);

    /// Simulates the passing of time, for scripts and tests.
    void let_time_pass(std::chrono::seconds time);

private:
    Decision come_back(const Situation& situation);

    std::optional<std::chrono::nanoseconds> m_away_since; ///< measured from the start of the PC
    bool m_locked_while_away = false;
};

} // namespace velmo
