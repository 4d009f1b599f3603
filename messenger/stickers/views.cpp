#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/read.h"
#include "messenger/stickers.h"
#include "messenger/stickers/gifs.h"
#include "messenger/stickers/sets.h"

namespace velmo::views {
namespace {

constexpr std::int64_t most_recent = 24;

using StickerColumns = std::tuple<std::string, std::string, std::optional<std::string>, int, int, bool>;

template <class... Values>
sqlite::Result<std::vector<Sticker>> read_stickers(sqlite::Connection& db, std::string_view from,
                                                   const Values&... values) {
    std::vector<Sticker> stickers;
    TRY((db.each<StickerColumns>(
        [&](auto&& row) {
            auto& [set, sha, emoji, width, height, animated] = row;
            stickers.push_back({set, sha, emoji, width, height, animated});
        },
        "SELECT s.\"set\", s.sha, s.emoji, s.w, s.h, s.animated FROM " + std::string(from), values...)));
    return stickers;
}

/// Pictures are rarely read twice in a row, so their pages aren't kept in memory.
template <class Find> Result<Bytes> read_picture(MessengerState& state, Find find) {
    return state.store->read_aside([&](sqlite::Connection& db) -> Result<Bytes> {
        auto picture = TRY(find(db));
        TRY(db.execute("PRAGMA shrink_memory"));
        return picture ? Result<Bytes>(std::move(*picture)) : std::unexpected(MessengerError::NotHere);
    });
}

Result<Bytes> read_sticker(MessengerState& state, const std::string& set, const std::string& sha) {
    return read_picture(state, [&](sqlite::Connection& db) -> sqlite::Result<std::optional<Bytes>> {
        auto picture = TRY(stickers::picture(db, sha, set));
        return picture ? std::move(picture) : TRY(stickers::picture(db, sha, {}));
    });
}

Result<Bytes> read_gif(MessengerState& state, const std::string& sha) {
    return read_picture(state, [&](sqlite::Connection& db) { return gifs::picture(db, sha); });
}

} // namespace

Result<std::vector<StickerSet>> sticker_sets(const Messenger& messenger) {
    return read(messenger, "the sticker sets",
                [](MessengerState&, sqlite::Connection& db) -> Result<std::vector<StickerSet>> {
                    std::vector<StickerSet> sets;
                    for (const auto& id :
                         TRY(db.all<std::string>("SELECT id FROM stickerSet WHERE added AND title <> '' "
                                                 "ORDER BY position, createdAt")))
                        if (auto set = TRY(stickers::find(db, id)))
                            sets.push_back(std::move(*set));
                    return sets;
                });
}

std::optional<StickerSet> sticker_set(const Messenger& messenger, std::string_view id) {
    return read(messenger, "a sticker set",
                [&](MessengerState&, sqlite::Connection& db) -> Result<std::optional<StickerSet>> {
                    return TRY(stickers::find(db, id));
                })
        .value_or(std::nullopt);
}

Result<std::vector<Sticker>> stickers_of(const Messenger& messenger, std::string_view set) {
    return read(
        messenger, "stickers", [&](MessengerState&, sqlite::Connection& db) -> Result<std::vector<Sticker>> {
            return TRY(read_stickers(db, "stickerOfSet s WHERE s.\"set\" = ? ORDER BY s.position", set));
        });
}

Result<std::vector<Sticker>> recent_stickers(const Messenger& messenger) {
    return read(messenger, "stickers",
                [](MessengerState&, sqlite::Connection& db) -> Result<std::vector<Sticker>> {
                    return TRY(read_stickers(
                        db,
                        "stickerUse u JOIN stickerOfSet s ON s.sha = u.sha AND s.\"set\" = u.\"set\" "
                        "JOIN stickerSet t ON t.id = s.\"set\" AND t.added ORDER BY u.usedAt DESC LIMIT ?",
                        most_recent));
                });
}

Result<std::vector<SavedGif>> saved_gifs(const Messenger& messenger) {
    return read(messenger, "the GIFs",
                [](MessengerState&, sqlite::Connection& db) -> Result<std::vector<SavedGif>> {
                    std::vector<SavedGif> saved;
                    TRY((db.each<std::tuple<std::string, int, int>>(
                        [&](auto&& row) {
                            auto& [sha, width, height] = row;
                            saved.push_back({sha, width, height});
                        },
                        "SELECT sha, w, h FROM gif WHERE addedAt > ? ORDER BY addedAt DESC",
                        TRY(gifs::removed_until(db)))));
                    return saved;
                });
}

bool has_gif(const Messenger& messenger, std::string_view sha) {
    return read(messenger, "the GIFs",
                [&](MessengerState&, sqlite::Connection& db) -> Result<bool> {
                    return TRY(db.one<bool>("SELECT EXISTS(SELECT 1 FROM gif WHERE sha = ? AND addedAt > ?)",
                                            sha, TRY(gifs::removed_until(db))));
                })
        .value_or(false);
}

Operation<Bytes> sticker_picture(const Messenger& messenger, std::string set, std::string sha) {
    return operate(messenger.state(), messenger.state().workers, read_sticker, std::move(set),
                   std::move(sha));
}

Operation<Bytes> gif_picture(const Messenger& messenger, std::string sha) {
    return operate(messenger.state(), messenger.state().workers, read_gif, std::move(sha));
}

} // namespace velmo::views
