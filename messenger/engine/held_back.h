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

/// Envelopes that wait because the server doesn't store anything that large for people who are offline,
/// together with everything that mustn't overtake them. The next run tries all of them again.
class HeldBack {
public:
    explicit HeldBack(const Presence& presence) : m_presence(presence) {}

    /// The wait is short if the recipient seemed to be online: they may have just come or left, or can't keep
    /// up.
    void hold(const OutboxEntry& entry, bool seemed_online);
    /// Holds an envelope back if it would be lost or undone by overtaking one that is waiting. Returns false
    /// otherwise.
    bool hold_if_early(const OutboxEntry& entry);
    /// The entries that still have to wait. The others are released when their recipient comes online, or
    /// after an hour, in case the server has changed its mind. Whatever waited behind a released entry, or
    /// behind one that left the outbox, is released too.
    sqlite::Result<std::vector<std::int64_t>> entries(sqlite::Connection& db);

private:
    struct Waiting {
        AccountId to;
        std::optional<std::string> message; ///< the message that this is a copy of
        EnvelopeType type = EnvelopeType::Text;
        std::optional<std::string> conversation;
        std::optional<std::string> target;
        std::optional<std::int64_t> behind{}; ///< the entry that it mustn't overtake
        bool seemed_online = false;
        std::chrono::steady_clock::time_point until{};
    };

    static Waiting describe(const OutboxEntry& entry);
    static bool builds_on(const Waiting& earlier, const Waiting& later);

    const Presence& m_presence;
    std::map<std::int64_t, Waiting> m_entries;
};

} // namespace velmo
