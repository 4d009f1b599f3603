#pragma once
#include "core/envelope.h"
#include "messenger/error.h"
#include "store/sqlite.h"

#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace velmo::groups {

/// A change that the user wants to make to a group. It receives the group's current record and the user's own
/// entry in it, and either edits the record or fails.
using Edit = std::function<Result<>(sqlite::Connection& db, Envelope& record, const Member& self)>;

struct OwnChange {
    Edit edit;
    std::chrono::steady_clock::time_point wanted = std::chrono::steady_clock::now(); ///< by the user
    int repeats = 0;
};

/// The user's latest changes to groups. Each change is sent as a record of the whole group, and the newest
/// record counts. So a record by somebody else undoes all changes that its author hadn't heard of, and the
/// user's are then made again.
class OwnChanges {
public:
    /// `time` is that of the record that contained the change.
    void note(const std::string& group, std::int64_t ts, OwnChange change);
    bool contains(std::string_view group, std::int64_t ts);
    /// Removes and returns the changes that were made between two records of a group.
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
