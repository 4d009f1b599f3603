#include "messenger/intake/deferred.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/json.h"
#include "messenger/intake/handlers.h"
#include "store/rows.h"

#include <algorithm>

namespace velmo::deferred {
namespace {

constexpr std::int64_t most_of_a_sender = 2000;
constexpr std::int64_t most = 20'000;
constexpr std::int64_t most_bytes_of_a_sender = 4'000'000;
constexpr std::int64_t most_bytes = 40'000'000;

/// Whether to keep another one. Reads the whole table, which has no index and is almost always empty.
sqlite::Result<bool> is_wanted(sqlite::Connection& db, const Arrival& arrival) {
    using Counts = std::tuple<std::int64_t, std::int64_t, std::int64_t, std::int64_t, bool>;
    const auto [all, bytes, of_sender, bytes_of_sender, known] = TRY(db.one<Counts>(
        "SELECT count(*), ifnull(sum(length(envelope)), 0), count(*) FILTER (WHERE \"from\" = ?1), "
        "ifnull(sum(length(envelope)) FILTER (WHERE \"from\" = ?1), 0), ifnull(max(mid = ?2), 0) FROM "
        "deferred",
        arrival.sender, arrival.mid));
    const auto size = static_cast<std::int64_t>(arrival.content.size());
    return !known && all < most && of_sender < most_of_a_sender && bytes + size <= most_bytes &&
           bytes_of_sender + size <= most_bytes_of_a_sender;
}

/// Even if something can't be read as an envelope, this much usually can.
DeferredRow describe(const Arrival& arrival) {
    const auto envelope = json::parse_object(text_of(arrival.content)).value_or(json::Object());
    DeferredRow row;
    row.type = envelope.text("type").value_or("?");
    row.conv = envelope.text("conv");
    row.ts = envelope.integer("ts").value_or(arrival.ts);
    return row;
}

Arrival arrival_of(DeferredRow row) {
    Arrival arrival{.sender = std::move(row.from),
                    .kind = std::move(row.kind),
                    .ts = row.ts,
                    .content = std::move(row.envelope),
                    .kept = row.seq};
    if (row.sender_ik.size() == arrival.key.size())
        std::ranges::copy(row.sender_ik, arrival.key.begin());
    if (auto envelope = Envelope::from_json(arrival.content))
        arrival.envelope = std::move(*envelope);
    return arrival;
}

} // namespace

sqlite::Result<void> add(sqlite::Connection& db, const Arrival& arrival) {
    if (!TRY(is_wanted(db, arrival)))
        return {};
    auto row = describe(arrival);
    row.mid = arrival.mid;
    row.from = arrival.sender;
    row.kind = arrival.kind;
    row.sender_ik = {arrival.key.begin(), arrival.key.end()};
    row.envelope = arrival.content;
    row.received_at = now_ms();
    return row.insert(db);
}

sqlite::Result<std::int64_t> newest(sqlite::Connection& db) {
    return db.one<std::int64_t>("SELECT ifnull(max(seq), 0) FROM deferred");
}

sqlite::Result<std::vector<Arrival>> next(sqlite::Connection& db, std::int64_t after, std::int64_t until) {
    static const auto sql = DeferredRow::select_sql() + " WHERE seq > ? AND seq <= ? ORDER BY seq LIMIT 20";
    std::vector<Arrival> arrivals;
    TRY(db.each<DeferredRow>([&](DeferredRow&& row) { arrivals.push_back(arrival_of(std::move(row))); }, sql,
                             after, until));
    return arrivals;
}

sqlite::Result<std::vector<Arrival>> of_conversation(sqlite::Connection& db, std::string_view conversation) {
    static const auto sql = DeferredRow::select_sql() + " WHERE conv = ? ORDER BY seq";
    std::vector<Arrival> arrivals;
    TRY(db.each<DeferredRow>([&](DeferredRow&& row) { arrivals.push_back(arrival_of(std::move(row))); }, sql,
                             conversation));
    // Envelopes that this version can't read keep waiting for a later one.
    std::erase_if(arrivals, [](const Arrival& arrival) {
        return !arrival.envelope || !incoming::handler_of(arrival.envelope->type);
    });
    return arrivals;
}

sqlite::Result<void> remove(sqlite::Connection& db, const Arrival& arrival) {
    if (arrival.kept)
        TRY(db.run("DELETE FROM deferred WHERE seq = ?", *arrival.kept));
    return {};
}

} // namespace velmo::deferred
