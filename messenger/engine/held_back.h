#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/sqlite.h"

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

    /// Not for long when its recipient seemed to be online: they have only just come or left, or can't keep
    /// up.
    void hold(const OutboxEntry& entry, bool seemed_online);
    /// Holds an envelope that would be lost or undone if it overtook one that waits. False for all others.
    bool hold_if_early(const OutboxEntry& entry);
    /// Those that still wait. The others go when their recipient has come online, or after an hour: the
    /// server may have changed its mind. What waits behind one that goes, or has left the outbox, goes too.
    sqlite::Result<std::vector<std::int64_t>> entries(sqlite::Connection& db);

private:
    struct Waiting {
        AccountId to;
        std::optional<std::string> message; ///< of which it is a copy
        EnvelopeType type = EnvelopeType::Text;
        std::optional<std::string> conversation;
        std::optional<std::string> target;
        std::optional<std::int64_t> behind{}; ///< the entry that it may not overtake
        bool seemed_online = false;
        std::chrono::steady_clock::time_point until{};
    };

    static Waiting describe(const OutboxEntry& entry);
    static bool builds_on(const Waiting& earlier, const Waiting& later);

    const Presence& m_presence;
    std::map<std::int64_t, Waiting> m_entries;
};

} // namespace velmo
