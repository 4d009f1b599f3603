#include "messenger/stickers/sets.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/ids.h"
#include "core/secret.h"
#include "core/text.h"
#include "messenger/engine/state.h"
#include "messenger/stickers/gifs.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <set>
#include <thread>

namespace velmo::stickers {
namespace {

constexpr std::int64_t most_visiting_sets = 12; ///< sets that the user hasn't added
constexpr std::int64_t most_uses = 40;
constexpr std::size_t at_once = 2 << 20; ///< bytes of pictures in one transaction
/// Replaces the time of a set's last change while it is being written.
constexpr std::int64_t being_written = std::numeric_limits<std::int64_t>::max();

struct Prepared {
    std::string sha;
    PictureInfo info;
    std::optional<std::string> emoji;
    std::size_t place = 0;
    ByteView picture;
};

std::vector<Prepared> prepare(const std::vector<NewSticker>& stickers) {
    std::vector<Prepared> prepared;
    std::set<std::string> known;
    for (std::size_t place = 0; place < std::min(stickers.size(), most_stickers); ++place) {
        const auto& [picture, emoji] = stickers[place];
        const auto info = look_at(picture);
        auto sha = name_of(picture);
        if (info && known.insert(sha).second)
            prepared.push_back({.sha = std::move(sha),
                                .info = *info,
                                .emoji = emoji ? text::emoji_only(*emoji) : std::nullopt,
                                .place = place,
                                .picture = picture});
    }
    return prepared;
}

sqlite::Result<void> put(sqlite::Connection& db, const std::string& version, const Prepared& sticker) {
    TRY(db.run("INSERT INTO sticker(\"set\", sha, position, emoji, mime, w, h, animated, data) "
               "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
               version, sticker.sha, static_cast<std::int64_t>(sticker.place), sticker.emoji,
               sticker.info.mime, sticker.info.width, sticker.info.height, sticker.info.animated,
               sticker.picture));
    return {};
}

/// The position in front of all other sets.
sqlite::Result<std::int64_t> first_position(sqlite::Connection& db) {
    const auto first =
        TRY(db.one<std::optional<std::int64_t>>("SELECT MIN(position) FROM stickerSet WHERE added"));
    return first ? *first - 1 : 0;
}

/// Replaces the stickers of the set with those of this version.
sqlite::Result<void> take_over(sqlite::Connection& db, const std::string& id, const std::string& version) {
    const auto now = now_ms();
    TRY(db.run("INSERT INTO stickerSet(id, title, createdAt, updatedAt, version) VALUES (?, '', ?, ?, ?) "
               "ON CONFLICT(id) DO UPDATE SET version = excluded.version",
               id, now, now, version));
    TRY(db.run("UPDATE stickerSet SET updatedAt = ? WHERE id = ?", now, version));
    return {};
}

/// Completes a set whose stickers have been stored.
sqlite::Result<StickerSet> finish(sqlite::Connection& db, const std::string& id, const std::string& title,
                                  Origin origin) {
    const auto known = TRY(find(db, id));
    const bool was_added = known && known->added;
    const auto& shown = was_added && origin == Origin::Peer ? known->title : title;
    if (!was_added && origin == Origin::User)
        TRY(db.run("UPDATE stickerSet SET added = 1, position = ? WHERE id = ?", TRY(first_position(db)),
                   id));
    TRY(db.run("UPDATE stickerSet SET title = ?, updatedAt = ? WHERE id = ?", shown, now_ms(), id));
    TRY(db.run("UPDATE stickerSet SET title = '' WHERE id IN (SELECT id FROM stickerSet WHERE NOT added AND "
               "title <> '' "
               "ORDER BY updatedAt DESC LIMIT -1 OFFSET ?)",
               most_visiting_sets));
    return TRY(find(db, id)).value_or(StickerSet());
}

/// Pauses between two portions; otherwise whoever is waiting for the store might never get their turn.
void let_others_write() { std::this_thread::sleep_for(std::chrono::milliseconds(3)); }

/// Writes the stickers, a few at a time, and returns the name that they are stored under. They don't belong
/// to a set yet.
Result<std::string> write_version(MessengerState& state, const std::string& id,
                                  const std::vector<Prepared>& stickers) {
    auto version = id + ' ' + b64url(random_bytes<16>()); // no set can have such an id
    TRY(state.store->write([&](sqlite::Connection& db) {
        return db.run("INSERT INTO stickerSet(id, title, createdAt, updatedAt) VALUES (?, '', ?, ?)", version,
                      now_ms(), being_written);
    }));
    for (std::size_t next = 0; next < stickers.size();) {
        TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            for (std::size_t bytes = 0; next < stickers.size() && bytes < at_once; ++next) {
                TRY(put(db, version, stickers[next]));
                bytes += stickers[next].picture.size();
            }
            return {};
        }));
        let_others_write();
    }
    return version;
}

/// Whether a set already has these stickers in this order.
sqlite::Result<bool> has_the_same(sqlite::Connection& db, const std::string& id,
                                  const std::vector<Prepared>& stickers) {
    using Known = std::tuple<std::string, std::optional<std::string>>;
    const auto known =
        TRY(db.all<Known>("SELECT sha, emoji FROM stickerOfSet WHERE \"set\" = ? ORDER BY position", id));
    return std::ranges::equal(known, stickers, {}, {},
                              [](const Prepared& sticker) { return Known(sticker.sha, sticker.emoji); });
}

/// Deletes one picture that doesn't belong to any set; a single large one can take tens of milliseconds.
/// Returns false if there is nothing left.
Result<bool> tidy_some(MessengerState& state) {
    return TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<bool> {
        const auto deleted =
            TRY(db.run("DELETE FROM sticker WHERE rowid IN (SELECT rowid FROM sticker WHERE \"set\" IN "
                       "(SELECT id FROM stickerSet WHERE updatedAt <> ? "
                       "EXCEPT SELECT coalesce(version, id) FROM stickerSet WHERE title <> '') LIMIT 1)",
                       being_written));
        if (deleted == 0)
            TRY(db.run("DELETE FROM stickerSet WHERE title = '' AND updatedAt <> ? AND id NOT IN "
                       "(SELECT version FROM stickerSet WHERE title <> '' AND version IS NOT NULL)",
                       being_written));
        return deleted > 0;
    }));
}

} // namespace

std::string name_of(ByteView picture) { return b64url(sha256(picture)); }

Result<StickerSet> store(MessengerState& state, const std::string& id, std::string_view title,
                         const std::vector<NewSticker>& new_stickers, Origin origin) {
    if (!sticker_set_id_ok(id))
        return std::unexpected(MessengerError::NotAllowed);
    const auto stickers = prepare(new_stickers);
    if (stickers.empty())
        return std::unexpected(MessengerError::Empty);
    auto shown = text::clean_title(title);
    if (shown.empty())
        shown = "Stickers";

    bool replaces = false;
    const auto known =
        TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<std::optional<StickerSet>> {
            replaces = TRY(find(db, id)).has_value();
            if (!TRY(has_the_same(db, id, stickers)))
                return std::nullopt;
            return TRY(finish(db, id, shown, origin));
        }));
    if (known)
        return *known;
    const auto version = TRY(write_version(state, id, stickers));
    auto set =
        TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<std::optional<StickerSet>> {
            if (replaces && !TRY(find(db, id))) {
                TRY(db.run("UPDATE stickerSet SET updatedAt = 0 WHERE id = ?", version));
                return std::nullopt;
            }
            TRY(take_over(db, id, version));
            return TRY(finish(db, id, shown, origin));
        }));
    TRY(tidy(state));
    if (!set)
        return std::unexpected(MessengerError(MessengerError::Failed, "the set was removed meanwhile"));
    return std::move(*set);
}

Result<> remove(MessengerState& state, const std::string& id) {
    TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(db.run("DELETE FROM stickerUse WHERE \"set\" = ?", id));
        TRY(db.run("UPDATE stickerSet SET title = '', added = 0, updatedAt = 0 WHERE id = ?", id));
        return {};
    }));
    return {};
}

Result<> tidy(MessengerState& state) {
    while (TRY(tidy_some(state)))
        let_others_write();
    return {};
}

Result<> give_up_unfinished(MessengerState& state) {
    TRY(state.store->write([](sqlite::Connection& db) {
        return db.run("UPDATE stickerSet SET updatedAt = 0 WHERE title = '' AND updatedAt <> 0");
    }));
    return {};
}

/// Works in portions, so that closing the account never waits for more than one.
void go_on_tidying(MessengerState& state) {
    static constexpr auto run = [](std::shared_ptr<MessengerState> state) -> awaitable<void> {
        while (co_await on(state->workers, [&] {
            let_others_write();
            return tidy_some(*state).value_or(false) || gifs::tidy_some(*state).value_or(false);
        })) {
        }
    };
    state.spawn(run(state.shared_from_this()));
}

sqlite::Result<std::optional<StickerSet>> find(sqlite::Connection& db, std::string_view id) {
    const auto row = TRY((db.first<std::tuple<std::string, bool, std::int64_t>>(
        "SELECT title, added, (SELECT count(*) FROM stickerOfSet WHERE \"set\" = stickerSet.id) FROM "
        "stickerSet "
        "WHERE id = ? AND title <> ''",
        id)));
    if (!row)
        return std::nullopt;
    const auto& [title, added, count] = *row;
    return StickerSet{.id = std::string(id), .title = title, .added = added, .count = count};
}

sqlite::Result<void> mark_used(sqlite::Connection& db, std::string_view set, std::string_view sha) {
    const auto last = TRY(db.one<std::optional<std::int64_t>>("SELECT MAX(usedAt) FROM stickerUse"));
    TRY(db.run("INSERT INTO stickerUse(sha, \"set\", usedAt) VALUES (?, ?, ?) ON CONFLICT(sha) DO UPDATE SET "
               "\"set\" = excluded.\"set\", usedAt = excluded.usedAt",
               sha, set, std::max(now_ms(), last.value_or(0) + 1)));
    TRY(db.run("DELETE FROM stickerUse WHERE sha NOT IN "
               "(SELECT sha FROM stickerUse ORDER BY usedAt DESC LIMIT ?)",
               most_uses));
    return {};
}

sqlite::Result<std::optional<Bytes>> picture(sqlite::Connection& db, std::string_view sha,
                                             std::optional<std::string_view> set) {
    return set ? db.first<Bytes>("SELECT data FROM stickerOfSet WHERE \"set\" = ? AND sha = ?", *set, sha)
               : db.first<Bytes>("SELECT data FROM sticker WHERE sha = ? LIMIT 1", sha);
}

} // namespace velmo::stickers
