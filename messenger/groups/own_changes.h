#pragma once
#include "core/envelope.h"
#include "messenger/error.h"
#include "store/sqlite.h"

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace velmo::groups {

/// A change that the user wants to make to a group. It receives the group's current record and the user's own
/// entry in it, and either edits the record or fails.
using Edit = std::function<Result<>(sqlite::Connection& db, Envelope& record, const Member& self)>;

struct OwnChange {
    Edit edit;
    std::chrono::steady_clock::time_point wanted = std::chrono::steady_clock::now(); ///< by the user
    int sent = 0;                                                                    ///< how often
};

/// The user's latest changes to groups. Each change is sent as a record of the whole group, and the newest
/// record counts. So a record by somebody else undoes all changes that its author hadn't heard of, and the
/// user's are then made again.
/// Each record names the one that it is based on. A change is missing in a group's state if none of these is
/// the record that contained it. If the user hasn't received all of them yet, they wait before making it
/// again.
class OwnChanges {
public:
    /// The group's state at that time contains the change.
    void add(const std::string& group, std::int64_t ts, OwnChange change);
    /// Whether the user made a change at that time.
    bool contains(const std::string& group, std::int64_t ts);
    /// Somebody else's change with the same time counts instead of the user's.
    void overrule(const std::string& group, std::int64_t ts);
    /// The state at the first time is based on the one at the second.
    void add_base(const std::string& group, std::int64_t ts, std::int64_t since);
    /// Removes and returns the changes that are missing in the group's state at that time, oldest first.
    std::vector<OwnChange> take_missing(const std::string& group, std::int64_t ts);

private:
    struct Group {
        std::multimap<std::int64_t, OwnChange> changes;
        std::map<std::int64_t, std::int64_t> bases; ///< since the first of these changes

        /// Whether the state at that time lacks a change of another time.
        bool lacks(std::int64_t change, std::int64_t ts) const;
    };

    std::mutex m_lock;
    std::map<std::string, Group> m_groups;
};

} // namespace velmo::groups
