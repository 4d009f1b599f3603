#pragma once
#include "core/identity.h"
#include "core/records.h"
#include "store/sqlite.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Members bring each other up to date with what was said in a group: in pages of records that their authors
/// have signed, the newest first.
namespace velmo::groups {

/// A table with signed records, and what it calls a record's time and id, the record, its signature and its
/// signer's key.
struct RecordTable {
    std::string_view name;
    std::string_view ts;
    std::string_view id;
    std::array<std::string_view, 3> content;
};
/// Each has an index of its records by conversation, time and id.
inline constexpr std::array record_tables{
    RecordTable{"message", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"tombstone", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"messageEdit", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"pollVote", "ts", "id", {"rec", "sig", "spk"}},
    RecordTable{"poll", "closedAt", "closeId", {"closeRec", "closeSig", "closeSpk"}},
};

/// The place of a record in a group's history. What comes next is older, or of the same time with a smaller
/// id.
struct HistoryPlace {
    std::int64_t ts = 0;
    std::string id;

    static HistoryPlace newest();
    /// "TIME|ID"; the newest when it is missing or nothing of that kind.
    static HistoryPlace from(const std::optional<std::string>& text);
    std::string text() const;
    auto operator<=>(const HistoryPlace&) const = default;
};

struct HistoryPage {
    std::vector<SignedRecord> records;
    std::optional<std::string> next; ///< none at the end of the history
};
/// What a member who asks may have of a group's history from there on; none when they may have nothing of it.
/// Runs in the caller's transaction.
sqlite::Result<std::optional<HistoryPage>> history_page(sqlite::Connection& db, std::string_view group,
                                                        const AccountId& member, const HistoryPlace& from);

} // namespace velmo::groups
