#pragma once
#include "messenger/stickers.h"
#include "messenger/stickers/picture_info.h"
#include "store/sqlite.h"

#include <memory>
#include <string>
#include <vector>

/// Sticker sets in the account's data. Large ones are written and deleted in portions, because all messages
/// wait behind a transaction. A set without a title is incomplete: it is being written or deleted, and
/// anything left after an interruption is deleted after the next start.
namespace velmo {

class MessengerState;

namespace stickers {

inline constexpr std::size_t most_stickers = 200;
inline constexpr std::size_t largest_sticker = 1 << 20;

/// A picture that will become a sticker. The owner of its bytes must keep them until it is stored, because a
/// set may be too large to copy.
struct NewSticker {
    ByteView picture;
    std::optional<std::string> emoji{};
};

/// How a set got into the account.
enum class Origin : std::uint8_t {
    User, ///< it becomes one of the user's sets
    Peer, ///< a set that the user already has keeps its title; others are kept for a while
};

/// Stores a set, replacing any with the same id. Fails with Empty if no sticker is usable, and with
/// NotAllowed if the id is invalid. Takes a while, so don't call it on the messenger's own threads.
Result<StickerSet> store(MessengerState& state, const std::string& id, std::string_view title,
                         const std::vector<NewSticker>& stickers, Origin origin);

/// Removes a set. It disappears immediately; its pictures are deleted by tidy().
Result<> remove(MessengerState& state, const std::string& id);
/// Deletes pictures that don't belong to any set.
Result<> tidy(MessengerState& state);
/// Discards whatever an earlier run was still writing.
Result<> give_up_unfinished(MessengerState& state);
/// Tidies stickers and GIFs in the background.
void go_on_tidying(MessengerState& state);

sqlite::Result<std::optional<StickerSet>> find(sqlite::Connection& db, std::string_view id);
/// Notes that a sticker was sent.
sqlite::Result<void> mark_used(sqlite::Connection& db, std::string_view set, std::string_view sha);
sqlite::Result<std::optional<Bytes>> picture(sqlite::Connection& db, std::string_view sha,
                                             std::optional<std::string_view> set);

/// The id of a sticker, computed from its picture.
std::string name_of(ByteView picture);

} // namespace stickers
} // namespace velmo
