#include "messenger/groups/history_page.h"

#include "core/base64url.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "store/rows.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <limits>
#include <set>

namespace velmo::groups {
namespace {

constexpr std::int64_t most_rows = 400;
/// The size of a page as it is sent. A single record may exceed it if it is sent alone.
constexpr std::size_t page_bytes = 30'000;
constexpr std::size_t largest_record = 38'000;
constexpr std::size_t around_record = 32;

/// Where a record is stored. Its content is only read if the page has room for it.
struct Place {
    std::string table;
    std::int64_t row = 0;
    HistoryPlace place;

    static sqlite::Result<Place> from_row(const sqlite::Row& row) {
        Place place;
        TRY(row.read(0, place.table));
        TRY(row.read(1, place.row));
        TRY(row.read(2, place.place.ts));
        TRY(row.read(3, place.place.id));
        return place;
    }
};

/// The time from which a member may read the history; nothing for people outside the group.
sqlite::Result<std::optional<std::int64_t>> first_time(sqlite::Connection& db, std::string_view group,
                                                       const AccountId& member) {
    const auto conversation = TRY(ConversationRow::get(db, group));
    if (!conversation || conversation->kind != ChatKind::Group || conversation->left || conversation->invite)
        return std::nullopt;
    static const auto sql = MemberRow::select_sql() + " WHERE conv = ? AND account = ?";
    const auto row = TRY(db.first<MemberRow>(sql, group, member));
    if (!row)
        return std::nullopt;
    return conversation->history ? 0 : row->added_at.value_or(0);
}

/// Reads no more than necessary from each table.
sqlite::Result<std::vector<Place>> places(sqlite::Connection& db, std::string_view group,
                                          const HistoryPlace& from, std::int64_t first_time) {
    static const auto sql = [] {
        std::string parts;
        for (const auto& table : record_tables)
            parts += fmt::format(
                "{4}SELECT * FROM (SELECT '{0}', rowid, {1} AS ts, {2} AS id FROM {0} WHERE conv = ?1 "
                "AND {3} IS NOT NULL AND {2} IS NOT NULL AND {1} >= ?4 AND ({1}, {2}) < (?2, ?3) "
                "ORDER BY {1} DESC, {2} DESC LIMIT ?5)",
                table.name, table.ts, table.id, table.content[0], parts.empty() ? "" : " UNION ALL ");
        return parts + " ORDER BY ts DESC, id DESC LIMIT ?5";
    }();
    return db.all<Place>(sql, group, from.ts, from.id, first_time, most_rows);
}

sqlite::Result<SignedRecord> record_at(sqlite::Connection& db, const Place& place) {
    const auto table = std::ranges::find(record_tables, place.table, &RecordTable::name);
    const auto [rec, sig, spk] = TRY((db.one<std::tuple<Bytes, std::optional<Bytes>, std::optional<Bytes>>>(
        fmt::format("SELECT {} FROM {} WHERE rowid = ?", fmt::join(table->content, ", "), table->name),
        place.row)));
    return SignedRecord{
        .rec = b64url(rec), .sig = b64url(sig.value_or(Bytes())), .spk = b64url(spk.value_or(Bytes()))};
}

} // namespace

HistoryPlace HistoryPlace::newest() { return {.ts = std::numeric_limits<std::int64_t>::max(), .id = {}}; }

HistoryPlace HistoryPlace::from(const std::optional<std::string>& text) {
    const auto bar = text ? text->find('|') : std::string::npos;
    if (bar == std::string::npos)
        return newest();
    std::string_view number(text->data(), bar);
    if (number.size() > 1 && number.starts_with('+') && number[1] != '-')
        number.remove_prefix(1);
    // A record invented by somebody else; it is treated as an ordinary line.
    const auto id = std::string_view(*text).substr(bar + 1);
    HistoryPlace place{.ts = 0, .id = text::clip(id.substr(0, id.find('\n')), longest_id)};
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), place.ts);
    return error == std::errc() && end == number.data() + number.size() ? place : newest();
}

std::string HistoryPlace::text() const { return fmt::format("{}|{}", ts, id); }

sqlite::Result<std::optional<HistoryPage>> history_page(sqlite::Connection& db, std::string_view group,
                                                        const AccountId& member, const HistoryPlace& from) {
    const auto first = TRY(first_time(db, group, member));
    if (!first)
        return std::nullopt;
    const auto rows = TRY(places(db, group, from, *first));
    HistoryPage page;
    std::set<std::string> signatures; // a single deletion creates a row for each message
    std::size_t bytes = 0;
    for (const auto& row : rows) {
        auto record = TRY(record_at(db, row));
        const auto size = record.rec.size() + record.sig.size() + record.spk.size() + around_record;
        if (!page.records.empty() && bytes + size > page_bytes)
            return page;
        page.next = row.place.text();
        if (!signatures.insert(record.sig).second || size > largest_record)
            continue;
        page.records.push_back(std::move(record));
        bytes += size;
    }
    if (rows.size() < most_rows) {
        page.next.reset();
        page.lacks_some = TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM message WHERE conv = ? "
                                           "AND rec IS NULL AND sig IS NOT NULL)",
                                           group));
    }
    return page;
}

sqlite::Result<void> keep_to_oneself(sqlite::Connection& db, ConversationRow& group) {
    group.title.reset();
    group.photo_id.clear();
    TRY(db.run("DELETE FROM profilePhoto WHERE account = ?", group.id));
    for (const auto& table : record_tables)
        TRY(db.run(fmt::format("UPDATE {} SET {} = NULL WHERE conv = ?", table.name, table.content[0]),
                   group.id));
    for (const auto* table : {"sharedNote", "noteCopy", "toldNote", "deferred", "earlyRecord"})
        TRY(db.run(fmt::format("DELETE FROM {} WHERE conv = ?", table), group.id));
    return {};
}

} // namespace velmo::groups
