#include "messenger/stickers/sets.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/state.h"
#include "messenger/stickers/gifs.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <mutex>
#include <set>
#include <thread>

namespace velmo::stickers {
namespace {

constexpr std::int64_t most_visiting_sets = 12; ///< that the user hasn't added
constexpr std::int64_t most_uses = 40;
constexpr std::size_t at_once = 2 << 20; ///< bytes of pictures in one transaction
/// In place of the time of a set's last change, as long as it is being written.
constexpr std::int64_t being_written = std::numeric_limits<std::int64_t>::max();

/// Who writes a set that somebody is writing already waits here: together they would mix their stickers.
class OnlyWriter {
public:
    OnlyWriter(const MessengerState& state, const std::string& set) : m_set(&state, set) {
        std::unique_lock lock(s_lock);
        s_one_ended.wait(lock, [&] { return s_being_written.insert(m_set).second; });
    }
    ~OnlyWriter() {
        std::lock_guard lock(s_lock);
        s_being_written.erase(m_set);
        s_one_ended.notify_all();
    }
    OnlyWriter(const OnlyWriter&) = delete;
    OnlyWriter& operator=(const OnlyWriter&) = delete;

private:
    using Set = std::pair<const MessengerState*, std::string>;
    inline static std::mutex s_lock;
    inline static std::condition_variable s_one_ended;
    inline static std::set<Set> s_being_written;
    const Set m_set;
};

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

/// Writes a sticker unless it is there as it should be. The bytes that were written.
sqlite::Result<std::size_t> put(sqlite::Connection& db, const std::string& set, const Prepared& sticker) {
    const auto changed = TRY(
        db.run("INSERT INTO sticker(\"set\", sha, position, emoji, mime, w, h, animated, data) "
               "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT(\"set\", sha) DO UPDATE SET "
               "position = excluded.position, emoji = excluded.emoji "
               "WHERE position <> excluded.position OR emoji IS NOT excluded.emoji",
               set, sticker.sha, static_cast<std::int64_t>(sticker.place), sticker.emoji, sticker.info.mime,
               sticker.info.width, sticker.info.height, sticker.info.animated, sticker.picture));
    return changed > 0 ? sticker.picture.size() : 0;
}

/// In front of the others.
sqlite::Result<std::int64_t> first_position(sqlite::Connection& db) {
    const auto first =
        TRY(db.one<std::optional<std::int64_t>>("SELECT MIN(position) FROM stickerSet WHERE added"));
    return first ? *first - 1 : 0;
}

/// The set has its stickers: from now on it is one.
sqlite::Result<void> finish(sqlite::Connection& db, const std::string& id, const std::string& title,
                            Origin origin) {
    const auto known = TRY(find(db, id));
    const bool was_added = known && known->added;
    const auto now = now_ms();
    const auto& shown = was_added && origin == Origin::Peer ? known->title : title;
    if (!was_added && origin == Origin::User)
        TRY(db.run("UPDATE stickerSet SET added = 1, position = ? WHERE id = ?", TRY(first_position(db)),
                   id));
    TRY(db.run("UPDATE stickerSet SET title = ?, updatedAt = ? WHERE id = ?", shown, now, id));
    TRY(db.run("UPDATE stickerSet SET title = '' WHERE id IN (SELECT id FROM stickerSet WHERE NOT added AND "
               "title <> '' "
               "ORDER BY updatedAt DESC LIMIT -1 OFFSET ?)",
               most_visiting_sets));
    return {};
}

/// Between two portions: who waits for the store would come too late again and again otherwise.
void let_others_write() { std::this_thread::sleep_for(std::chrono::milliseconds(3)); }

/// Writes what a set lacks, a few pictures at a time.
Result<> write_in_portions(MessengerState& state, const std::string& id,
                           const std::vector<Prepared>& stickers) {
    for (std::size_t next = 0; next < stickers.size();) {
        TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            for (std::size_t bytes = 0; next < stickers.size() && bytes < at_once; ++next)
                bytes += TRY(put(db, id, stickers[next]));
            return {};
        }));
        let_others_write();
    }
    return {};
}

/// Deletes what an earlier version of the set had besides.
Result<> delete_others(MessengerState& state, const std::string& id, const std::vector<Prepared>& stickers) {
    auto others = TRY(state.store->read_aside([&](sqlite::Connection& db) {
        return db.all<std::string>("SELECT sha FROM sticker WHERE \"set\" = ?", id);
    }));
    std::erase_if(others, [&](const std::string& sha) {
        return std::ranges::find(stickers, sha, &Prepared::sha) != stickers.end();
    });
    for (const auto& sha : others) {
        TRY(state.store->write([&](sqlite::Connection& db) {
            return db.run("DELETE FROM sticker WHERE \"set\" = ? AND sha = ?", id, sha);
        }));
        let_others_write();
    }
    return {};
}

/// Deletes one picture: a large one alone takes tens of milliseconds. False when nothing is left.
Result<bool> tidy_some(MessengerState& state) {
    return TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<bool> {
        const auto deleted =
            TRY(db.run("DELETE FROM sticker WHERE rowid IN (SELECT rowid FROM sticker WHERE \"set\" IN "
                       "(SELECT id FROM stickerSet WHERE title = '' AND updatedAt <> ?) LIMIT 1)",
                       being_written));
        if (deleted == 0)
            TRY(db.run("DELETE FROM stickerSet WHERE title = '' AND updatedAt <> ?", being_written));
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

    const OnlyWriter writer(state, id);
    TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(db.run("INSERT OR IGNORE INTO stickerSet(id, title, createdAt, updatedAt) VALUES (?, '', ?, ?)",
                   id, now_ms(), being_written));
        // One that was on its way out stays, with what is left of it.
        TRY(db.run("UPDATE stickerSet SET updatedAt = ? WHERE id = ? AND title = ''", being_written, id));
        return {};
    }));
    // What the user has stays whole all the time: first comes what is new, then goes what is old.
    TRY(write_in_portions(state, id, stickers));
    TRY(delete_others(state, id, stickers));
    auto set =
        TRY(state.store->write([&](sqlite::Connection& db) -> sqlite::Result<std::optional<StickerSet>> {
            if (!TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM stickerSet WHERE id = ? AND "
                                  "(title <> '' OR updatedAt = ?))",
                                  id, being_written)))
                return std::nullopt;
            TRY(finish(db, id, shown, origin));
            return find(db, id);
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

/// One portion after the other: an account that closes waits for no more than that.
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
        "SELECT title, added, (SELECT count(*) FROM sticker WHERE \"set\" = stickerSet.id) FROM stickerSet "
        "WHERE id = ? AND title <> ''",
        id)));
    if (!row)
        return std::nullopt;
    const auto& [title, added, count] = *row;
    return StickerSet{.id = std::string(id), .title = title, .added = added, .count = count};
}

sqlite::Result<void> note_use(sqlite::Connection& db, std::string_view set, std::string_view sha) {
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
    return set ? db.first<Bytes>("SELECT data FROM sticker WHERE \"set\" = ? AND sha = ?", *set, sha)
               : db.first<Bytes>("SELECT data FROM sticker WHERE sha = ? LIMIT 1", sha);
}

} // namespace velmo::stickers
