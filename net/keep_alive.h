#pragma once
#include "net/link_settings.h"
#include "net/tasks.h"

#include <utility>

namespace velmo::net {

/// Decides when to ping the server and when to give it up. Any byte that arrives is a sign of life, so that a
/// large message on a slow line doesn't end the session that brings it.
class KeepAlive {
public:
    using Time = Clock::time_point;

    KeepAlive(const LinkTimes& times, Time now);

    enum class Step { Wait, Ping, GiveUp };
    /// What is due now, given the number of bytes received so far.
    Step due(Time now, std::uint64_t received);
    /// When to ask again.
    Time next() const;

    enum class Sent { Ping, Frame };
    /// The server owes an answer from now on. received is what had come before the first byte left: a quick
    /// server answers while the last one is still being written.
    void sent(Sent what, Time now, std::uint64_t received);
    /// The connection may have died without a word: a ping is due now, unless one waits for its answer.
    void doubt(Time now, std::uint64_t received);
    /// Whether that ends a deadline.
    bool heard() { return std::exchange(m_deadline, std::nullopt).has_value(); }

private:
    struct Deadline {
        Time time;
        std::uint64_t received; ///< then; more than that is an answer
        bool after_ping;
    };

    LinkTimes m_times;
    Time m_next_ping;
    std::optional<Deadline> m_deadline;
    bool m_probing = false; ///< the next ping asks because a frame had no echo
};

} // namespace velmo::net
