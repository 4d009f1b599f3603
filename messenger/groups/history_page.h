#pragma once
#include "core/identity.h"
#include "core/records.h"
#include "store/rows.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Members send each other the history of a group as pages of records that are signed by their authors,
/// newest first.
namespace velmo::groups {

/// A table that contains signed records, with the names of its columns for a record's time, id, content,
/// signature and signer's key.
struct RecordTable {
    std::string_view name;
    std::string_view ts;
    std::string_view id;
    std::array<std::string_view, 3> content;
};
/// Each of these tables has an index by conversation, time and id.
inline constexpr std::array record_tables{
    RecordTable{"message", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"tombstone", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"messageEdit", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"pollVote", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"poll", "closedAt", "closeId", {"closeRec", "closeSig", "closeSpk"}},
};

/// A position in a group's history. The next records are older, or of the same time with a smaller id.
struct HistoryPlace {
    std::int64_t ts = 0;
    std::string id;

    static HistoryPlace newest();
    /// Parses "TIME|ID". Anything else, or nothing, stands for the newest position.
    static HistoryPlace from(const std::optional<std::string>& text);
    std::string text() const;
    auto operator<=>(const HistoryPlace&) const = default;
};

struct HistoryPage {
    std::vector<SignedRecord> records;
    std::optional<std::string> next; ///< nothing at the end of the history
    bool lacks_some = false;         ///< at the end: there is more, but the user keeps it to themselves
};
/// The part of a group's history that a member may have, starting at the given place; nothing if they may not
/// have any. Runs in the caller's transaction.
sqlite::Result<std::optional<HistoryPage>> history_page(sqlite::Connection& db, std::string_view group,
                                                        const AccountId& member, const HistoryPlace& from);

/// From now on, nobody gets what was said until now in a group that the user has left, nor its title and
/// photo. The user keeps its messages, but not its note or what has arrived too early, which aren't shown
/// anyway.
sqlite::Result<void> keep_to_oneself(sqlite::Connection& db, ConversationRow& group);

} // namespace velmo::groups
