#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <string>

namespace velmo {

class Store;

/// Keeps track of messages that may have been sent although the server hasn't confirmed them: its answer is
/// still pending, or the link was lost before it came. Messages left over from an earlier run count too,
/// because nobody knows how far that got.
class Departures {
public:
    explicit Departures(Store& store);

    /// Held while the next copy is chosen and while copies are withdrawn, so that none is sent in between.
    std::unique_lock<std::mutex> hold() { return std::unique_lock(m_choosing); }
    /// Call this while holding the lock: a copy of the message is about to be sent.
    void begin(const std::string& message) { ++m_begun[message].awaited; }
    /// Call this while holding the lock. `entry` is the message's oldest entry in the outbox.
    bool may_have_left(const std::string& message, std::int64_t entry) const {
        return entry <= m_last_of_earlier_runs || m_begun.contains(message);
    }

    /// The link was lost before the server could answer.
    void mark_unanswered(const std::string& message);
    /// The server has rejected this copy, but may still have an earlier one.
    void mark_refused(const std::string& message);
    void mark_accepted(const std::string& message);

private:
    struct Begun {
        int awaited = 0;     ///< copies that the server hasn't answered yet
        bool missed = false; ///< an answer never came
    };

    std::mutex m_choosing;
    std::map<std::string, Begun> m_begun;
    std::int64_t m_last_of_earlier_runs = 0;
};

} // namespace velmo
