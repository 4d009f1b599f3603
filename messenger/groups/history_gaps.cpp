#include "messenger/groups/history_gaps.h"

#include "core/ids.h"
#include "messenger/records/id_list.h"

#include <algorithm>

namespace velmo::groups {
namespace {

/// More gaps than this don't occur naturally; somebody could fake them to make this side request everything
/// again.
constexpr std::int64_t most_gaps = 100;

/// What was written this long before somebody came may still have been on its way to the member they asked
/// first.
constexpr std::int64_t on_its_way = 5LL * 60 * 1000;

/// Whether it is too early to ask again.
bool has_just_heard(const ConversationRow& group) {
    const auto now = now_ms();
    return group.arrival_heard_at <= now && now < group.arrival_heard_at + time_to_settle.count();
}

sqlite::Result<void> forget_all(sqlite::Connection& db, const ConversationRow& group) {
    TRY(db.run("DELETE FROM historyGap WHERE conv = ?", group.id));
    return {};
}

sqlite::Result<std::int64_t> count(sqlite::Connection& db, const ConversationRow& group) {
    return db.one<std::int64_t>("SELECT count(*) FROM historyGap WHERE conv = ?", group.id);
}

sqlite::Result<std::optional<HistoryPlace>> newest(sqlite::Connection& db, const ConversationRow& group) {
    const auto gap = TRY((db.first<std::tuple<std::int64_t, std::string>>(
        "SELECT ts, id FROM historyGap WHERE conv = ? ORDER BY ts DESC, id DESC LIMIT 1", group.id)));
    return gap ? std::optional(HistoryPlace{.ts = std::get<0>(*gap), .id = std::get<1>(*gap)}) : std::nullopt;
}

sqlite::Result<void> add(sqlite::Connection& db, ConversationRow& group, const HistoryPlace& place) {
    TRY(db.run("INSERT OR IGNORE INTO historyGap(conv, ts, id) VALUES (?, ?, ?)", group.id, place.ts,
               place.id));
    if (TRY(count(db, group)) <= most_gaps)
        return {};
    group.hist_done = false;
    TRY(db.run("DELETE FROM historyGap WHERE conv = ? AND (ts, id) <> (?, ?)", group.id, place.ts, place.id));
    return {};
}

} // namespace

sqlite::Result<void> mark_arrived(sqlite::Connection& db, ConversationRow& group, std::int64_t since) {
    group.arrived_at = since;
    group.arrival_heard_at = now_ms();
    return forget_all(db, group);
}

sqlite::Result<std::optional<std::string>> mark_page(sqlite::Connection& db, ConversationRow& group,
                                                     const std::optional<std::string>& next, bool news,
                                                     Teller teller) {
    const bool asks_again =
        group.arrived_at && group.hist_done && !has_just_heard(group) && teller == Teller::KnowsAll;
    const auto end = HistoryPlace::from(next);
    const bool may_lack_more =
        next && asks_again && end.ts >= std::max(*group.arrived_at, on_its_way) - on_its_way;
    if (asks_again && !may_lack_more)
        group.arrived_at.reset();
    if (!next) {
        group.hist_done = true;
        TRY(forget_all(db, group));
        return std::nullopt;
    }
    TRY(db.run("DELETE FROM historyGap WHERE conv = ? AND (ts, id) > (?, ?)", group.id, end.ts, end.id));
    if (news || may_lack_more || (!group.hist_done && TRY(count(db, group)) == 0))
        TRY(add(db, group, end));
    const auto first = TRY(newest(db, group));
    return first ? std::optional(first->text()) : std::nullopt;
}

sqlite::Result<bool> is_missing_before(sqlite::Connection& db, const ConversationRow& group,
                                       const HistoryPlace& place) {
    return (group.arrived_at && *group.arrived_at <= place.ts) ||
           TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM historyGap WHERE conv = ? AND (ts, id) <= (?, ?))",
                            group.id, place.ts, place.id));
}

sqlite::Result<bool> is_complete(sqlite::Connection& db, const ConversationRow& group) {
    return group.hist_done && !group.arrived_at && TRY(count(db, group)) == 0;
}

sqlite::Result<bool> others_may_know_more(sqlite::Connection& db, const ConversationRow& group,
                                          const std::set<AccountId>& asked) {
    // Until then, the whole history is requested again whenever the link comes up.
    constexpr std::int64_t patience = 30LL * 24 * 60 * 60 * 1000;
    return group.joined_at.value_or(0) + patience > now_ms() &&
           TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM member WHERE conv = ? "
                            "AND account NOT IN (SELECT value FROM json_each(?)) "
                            "AND account NOT IN (SELECT account FROM contact WHERE state = 'blocked'))",
                            group.id, id_list(asked)));
}

sqlite::Result<void> settle_for_parts(sqlite::Connection& db, ConversationRow& group) {
    if (std::exchange(group.arrived_at, std::nullopt))
        return {};
    group.hist_done = true;
    return forget_all(db, group);
}

} // namespace velmo::groups
