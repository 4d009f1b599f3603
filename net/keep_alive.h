#pragma once
#include "net/link_settings.h"
#include "net/tasks.h"

#include <utility>

namespace velmo::net {

/// Decides when to ping the server and when to give it up. Every byte received counts as a sign of life, so a
/// large message on a slow line doesn't end the session that delivers it.
class KeepAlive {
public:
    using Time = Clock::time_point;

    KeepAlive(const LinkTimes& times, Time now);

    enum class Step { Wait, Ping, GiveUp };
    /// What to do now, given the number of bytes received so far.
    Step due(Time now, std::uint64_t received);
    /// When to ask again.
    Time next() const;

    enum class Sent { Ping, Frame };
    /// Something was sent that the server must answer. `received` is the number of bytes that had arrived
    /// before the first byte was sent: a fast server can answer while the last byte is still being written.
    void sent(Sent what, Time now, std::uint64_t received);
    /// The connection may have died without a word: a ping is due now, unless one waits for its answer.
    void doubt(Time now, std::uint64_t received);
    /// Returns whether this ended a deadline.
    bool heard() { return std::exchange(m_deadline, std::nullopt).has_value(); }

private:
    struct Deadline {
        Time time;
        std::uint64_t received; ///< bytes received at that time; more than this is an answer
        bool after_ping;
    };

    LinkTimes m_times;
    Time m_next_ping;
    std::optional<Deadline> m_deadline;
    bool m_probing = false; ///< the next ping is due because a frame had no answer
};

} // namespace velmo::net
