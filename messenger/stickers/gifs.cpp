#include "messenger/stickers/gifs.h"

#include "core/ids.h"
#include "messenger/engine/state.h"
#include "messenger/stickers/sets.h"

namespace velmo::gifs {
namespace {

constexpr std::int64_t most_gifs = 500;
constexpr auto mark = "gifsRemoved";

/// A time later than that of every saved GIF.
sqlite::Result<std::int64_t> next_time(sqlite::Connection& db) {
    const auto last = TRY(db.one<std::optional<std::int64_t>>("SELECT MAX(addedAt) FROM gif")).value_or(0);
    return std::max({now_ms(), last + 1, TRY(removed_until(db)) + 1});
}

} // namespace

sqlite::Result<std::int64_t> removed_until(sqlite::Connection& db) {
    return TRY(db.first<std::int64_t>("SELECT CAST(CAST(value AS TEXT) AS INTEGER) FROM meta WHERE key = ?",
                                      mark))
        .value_or(0);
}

sqlite::Result<bool> save(sqlite::Connection& db, const Bytes& picture) {
    const auto info = stickers::look_at(picture);
    if (!info || picture.size() > largest)
        return false;
    const auto time = TRY(next_time(db));
    TRY(db.run("INSERT INTO gif(sha, mime, w, h, data, addedAt) VALUES (?, ?, ?, ?, ?, ?) "
               "ON CONFLICT(sha) DO UPDATE SET addedAt = excluded.addedAt",
               stickers::name_of(picture), info->mime, info->width, info->height, picture, time));
    TRY(db.run("DELETE FROM gif WHERE sha NOT IN (SELECT sha FROM gif ORDER BY addedAt DESC LIMIT ?)",
               most_gifs));
    return true;
}

sqlite::Result<void> bring_to_front(sqlite::Connection& db, std::string_view sha) {
    TRY(db.run("UPDATE gif SET addedAt = ? WHERE sha = ? AND addedAt > ?", TRY(next_time(db)), sha,
               TRY(removed_until(db))));
    return {};
}

sqlite::Result<std::optional<Bytes>> picture(sqlite::Connection& db, std::string_view sha) {
    return db.first<Bytes>("SELECT data FROM gif WHERE sha = ?", sha);
}

Result<> remove_all(MessengerState& state) {
    TRY(state.store->write([](sqlite::Connection& db) -> sqlite::Result<void> {
        const auto last = TRY(db.one<std::optional<std::int64_t>>("SELECT MAX(addedAt) FROM gif"));
        return Store::set_meta(db, mark, bytes_of(std::to_string(last.value_or(0))));
    }));
    return {};
}

Result<bool> tidy_some(MessengerState& state) {
    return TRY(state.store->write([](sqlite::Connection& db) -> sqlite::Result<bool> {
        return TRY(db.run("DELETE FROM gif WHERE sha IN (SELECT sha FROM gif WHERE addedAt <= ? LIMIT 1)",
                          TRY(removed_until(db)))) > 0;
    }));
}

} // namespace velmo::gifs
