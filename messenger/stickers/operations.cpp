#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/files.h"
#include "messenger/stickers.h"
#include "messenger/stickers/fitting.h"
#include "messenger/stickers/gifs.h"
#include "messenger/stickers/sets.h"
#include "messenger/transfers/file_sending.h"
#include "messenger/transfers/transfers.h"

#include <algorithm>

/// What the user does with stored stickers and GIFs.
namespace velmo {
namespace {

Result<> add_set(MessengerState& state, const std::string& id) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(db.run("UPDATE stickerSet SET added = 1, updatedAt = ?, position = "
                   "coalesce((SELECT MIN(position) - 1 FROM stickerSet WHERE added), 0) "
                   "WHERE id = ? AND NOT added AND title <> ''",
                   now_ms(), id));
        return {};
    });
}

Result<> rename_set(MessengerState& state, const std::string& id, const std::string& title) {
    const auto clean = text::clean_title(title);
    if (clean.empty())
        return std::unexpected(MessengerError::Empty);
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(db.run("UPDATE stickerSet SET title = ?, updatedAt = ? WHERE id = ? AND title <> ''", clean,
                   now_ms(), id));
        return {};
    });
}

Result<> move_set(MessengerState& state, const std::string& id, int places) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        auto ids = TRY(db.all<std::string>("SELECT id FROM stickerSet WHERE added AND title <> '' "
                                           "ORDER BY position, createdAt"));
        const auto from = std::ranges::find(ids, id) - ids.begin();
        if (from == std::ssize(ids))
            return {};
        const auto to = std::clamp<std::ptrdiff_t>(from + places, 0, std::ssize(ids) - 1);
        const auto at = ids.begin();
        to < from ? std::rotate(at + to, at + from, at + from + 1)
                  : std::rotate(at + from, at + from + 1, at + to + 1);
        for (std::size_t position = 0; position < ids.size(); ++position)
            TRY(db.run("UPDATE stickerSet SET position = ? WHERE id = ?", static_cast<std::int64_t>(position),
                       ids[position]));
        return {};
    });
}

Result<> remove_set(MessengerState& state, const std::string& id) {
    TRY(stickers::remove(state, id));
    stickers::go_on_tidying(state);
    return {};
}

Result<> remove_sticker(MessengerState& state, const std::string& set, const std::string& sha) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(db.run("DELETE FROM sticker WHERE sha = ? AND \"set\" = "
                   "(SELECT coalesce(version, id) FROM stickerSet WHERE id = ?)",
                   sha, set));
        TRY(db.run("DELETE FROM stickerUse WHERE \"set\" = ? AND sha = ?", set, sha));
        return {};
    });
}

Result<> remove_gif(MessengerState& state, const std::string& sha) {
    return state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(db.run("DELETE FROM gif WHERE sha = ?", sha));
        return {};
    });
}

Result<> remove_all_gifs(MessengerState& state) {
    TRY(gifs::remove_all(state));
    stickers::go_on_tidying(state);
    return {};
}

std::string ending_of(std::optional<stickers::PictureInfo> info) {
    const auto mime = info ? info->mime : "image/webp";
    return mime == "image/jpeg" ? "jpg" : std::string(mime.substr(mime.find('/') + 1));
}

awaitable<Result<std::string>> send_sticker(std::shared_ptr<MessengerState> state, std::string conversation,
                                            std::optional<std::string> reply, std::string set,
                                            std::string sha, std::int64_t ts) {
    auto file = state->store->read([&](sqlite::Connection& db) -> Result<OutgoingFile> {
        const auto found = TRY(stickers::find(db, set));
        auto picture = TRY(stickers::picture(db, sha, set));
        if (!found || !picture)
            return std::unexpected(MessengerError::NotHere);
        const auto info = stickers::look_at(*picture);
        return OutgoingFile{
            .content = std::move(*picture),
            .message = {.text = {}, .reply = reply},
            .name = "Sticker." + ending_of(info),
            .mime = std::string(info ? info->mime : "image/webp"),
            .kind = FileKind::Sticker,
            .sticker =
                StickerView{.set = set,
                            .title = found->title,
                            .emoji = TRY(db.one<std::optional<std::string>>(
                                "SELECT emoji FROM stickerOfSet WHERE \"set\" = ? AND sha = ?", set, sha))}};
    });
    if (!file)
        co_return std::unexpected(file.error());
    auto sent = co_await sending::send(state, std::move(conversation), std::move(*file), ts);
    if (sent)
        std::ignore =
            state->store->write([&](sqlite::Connection& db) { return stickers::mark_used(db, set, sha); });
    co_return sent;
}

awaitable<Result<std::string>> send_gif(std::shared_ptr<MessengerState> state, std::string conversation,
                                        std::optional<std::string> reply, std::string sha, std::int64_t ts) {
    auto picture = co_await on(state->workers, [&] {
        return state->store->read_aside([&](sqlite::Connection& db) { return gifs::picture(db, sha); });
    });
    if (!picture)
        co_return std::unexpected(MessengerError(picture.error()));
    const auto info = *picture ? stickers::look_at(**picture) : std::nullopt;
    if (!info)
        co_return std::unexpected(MessengerError::NotHere);
    auto preview = co_await on(
        state->workers, [&] { return stickers::preview_of(state->transfers.desktop.get(), **picture); });
    OutgoingFile file{.content = std::move(**picture),
                      .message = {.text = {}, .reply = std::move(reply)},
                      .name = "GIF." + ending_of(info),
                      .mime = std::string(info->mime),
                      .kind = FileKind::Image,
                      .thumb = std::move(preview)};
    auto sent = co_await sending::send(state, std::move(conversation), std::move(file), ts);
    if (sent)
        std::ignore =
            state->store->write([&](sqlite::Connection& db) { return gifs::bring_to_front(db, sha); });
    co_return sent;
}

} // namespace

namespace operations {

Operation<> add_sticker_set(Messenger& messenger, std::string set) {
    return in_turn(messenger.state(), add_set, std::move(set));
}
Operation<> rename_sticker_set(Messenger& messenger, std::string set, std::string title) {
    return in_turn(messenger.state(), rename_set, std::move(set), std::move(title));
}
Operation<> move_sticker_set(Messenger& messenger, std::string set, int places) {
    return in_turn(messenger.state(), move_set, std::move(set), places);
}
Operation<> remove_sticker_set(Messenger& messenger, std::string set) {
    return in_turn(messenger.state(), remove_set, std::move(set));
}
Operation<> remove_sticker(Messenger& messenger, std::string set, std::string sha) {
    return in_turn(messenger.state(), velmo::remove_sticker, std::move(set), std::move(sha));
}
Operation<> remove_gif(Messenger& messenger, std::string sha) {
    return in_turn(messenger.state(), velmo::remove_gif, std::move(sha));
}
Operation<> remove_all_gifs(Messenger& messenger) {
    return in_turn(messenger.state(), velmo::remove_all_gifs);
}
Operation<std::string> send_sticker(Messenger& messenger, std::string conversation,
                                    std::optional<std::string> reply, std::string set, std::string sha) {
    auto& state = messenger.state();
    return before_the_end(state, velmo::send_sticker, std::move(conversation), std::move(reply),
                          std::move(set), std::move(sha), state.timestamp());
}
Operation<std::string> send_gif(Messenger& messenger, std::string conversation,
                                std::optional<std::string> reply, std::string sha) {
    auto& state = messenger.state();
    return before_the_end(state, velmo::send_gif, std::move(conversation), std::move(reply), std::move(sha),
                          state.timestamp());
}

} // namespace operations
} // namespace velmo
