#pragma once
#include "core/envelope.h"
#include "core/identity.h"

#include <chrono>
#include <map>
#include <vector>

namespace velmo {

class Presence;
struct OutboxEntry;

/// Envelopes that wait because the server doesn't keep anything so large for people who are offline, and what
/// may not overtake them. The next run tries all of them again.
class HeldBack {
public:
    explicit HeldBack(const Presence& presence) : m_presence(presence) {}

    void hold(const OutboxEntry& entry);
    /// Holds an envelope that would be lost or undone if it overtook one that waits. False for all others.
    bool hold_if_early(const OutboxEntry& entry);
    /// Those that still wait. The others go when their recipient has come online, or after an hour: the
    /// server may have changed its mind.
    std::vector<std::int64_t> entries();

private:
    struct Waiting {
        AccountId to;
        std::optional<std::string> message; ///< of which it is a copy
        EnvelopeType type = EnvelopeType::Text;
        std::optional<std::string> conversation;
        std::optional<std::string> target;
        bool was_online = false;
        std::chrono::steady_clock::time_point until;
    };

    Waiting describe(const OutboxEntry& entry) const;
    static bool builds_on(const Waiting& earlier, const Waiting& later);

    const Presence& m_presence;
    std::map<std::int64_t, Waiting> m_entries;
};

} // namespace velmo
