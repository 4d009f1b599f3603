#pragma once
#include "core/envelope.h"
#include "messenger/error.h"
#include "store/sqlite.h"

#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace velmo::groups {

/// What the user wants to change about a group. It gets the record of the group as it is, and the user's own
/// entry in it, and changes the record or refuses.
using Edit = std::function<Result<>(sqlite::Connection& db, Envelope& record, const Member& self)>;

struct OwnChange {
    Edit edit;
    std::chrono::steady_clock::time_point wanted = std::chrono::steady_clock::now(); ///< by the user
    int repeats = 0;
};

/// The user's latest changes to groups. A change goes out as a record of the whole group, and the newest
/// record counts: somebody else's undoes whatever its author hadn't heard of. These changes are then made
/// again.
class OwnChanges {
public:
    /// The time is that of the record.
    void note(const std::string& group, std::int64_t ts, OwnChange change);
    /// Takes out those made between two records of a group.
    std::vector<OwnChange> take(const std::string& group, std::int64_t after, std::int64_t before);

private:
    struct Entry {
        std::string group;
        std::int64_t ts;
        OwnChange change;
    };

    std::mutex m_lock;
    std::vector<Entry> m_entries;
};

} // namespace velmo::groups
