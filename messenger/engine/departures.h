#pragma once
#include <cstdint>
#include <map>
#include <mutex>
#include <string>

namespace velmo {

class Store;

/// Which messages may have left although the server hasn't said that it took them: its answer is still
/// awaited, or the link was lost before it came. What an earlier run left behind counts too, as nobody knows
/// how far that got.
class Departures {
public:
    explicit Departures(Store& store);

    /// Held while the next copy is chosen, and while copies are taken back: none leaves in between.
    std::unique_lock<std::mutex> hold() { return std::unique_lock(m_choosing); }
    /// While that is held: a copy of the message is about to be sent.
    void begin(const std::string& message) { ++m_begun[message].awaited; }
    /// The same. The entry is the message's oldest in the outbox.
    bool may_have_left(const std::string& message, std::int64_t entry) const {
        return entry <= m_last_of_earlier_runs || m_begun.contains(message);
    }

    /// The link was lost before the server could answer.
    void note_silence(const std::string& message);
    /// The server hasn't taken the copy. It may still have an earlier one.
    void note_refusal(const std::string& message);
    void note_success(const std::string& message);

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
