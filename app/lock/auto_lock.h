#pragma once
#include "messenger/own_account.h"

#include <chrono>
#include <optional>

namespace velmo {

/// Decides when velmo locks itself: by the screen's lock, the PC's sleep, and the way its own window goes.
class AutoLock {
public:
    enum class Event {
        Away,   ///< the screen was locked, or the PC goes to sleep
        Back,   ///< neither is so any more
        Hidden, ///< the user closed the window, and velmo runs on in the tray
    };
    struct Situation {
        bool pin = false; ///< without one there is nothing to unlock with
        bool locked = false;
        bool in_call = false;
        bool secret_account = false; ///< it is open
        LockTiming timing = LockTiming::Immediately;
    };
    struct Decision {
        bool lock = false;
        bool come_forward = false; ///< so that whoever comes back finds the lock screen
        bool operator==(const Decision&) const = default;
    };

    Decision take(Event event, const Situation& situation);

    /// Lets a minute pass, for scripts and tests.
    void let_time_pass(std::chrono::seconds time);

private:
    Decision come_back(const Situation& situation);

    std::optional<std::chrono::nanoseconds> m_away_since; ///< since the PC was started
    bool m_locked_while_away = false;
};

} // namespace velmo
