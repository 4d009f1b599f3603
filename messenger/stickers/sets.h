#pragma once
#include "messenger/stickers.h"
#include "messenger/stickers/picture_info.h"
#include "store/sqlite.h"

#include <memory>
#include <string>
#include <vector>

/// Sticker sets as the account's data keeps them. A large one is written and deleted in portions, since every
/// message waits behind a transaction. A set without a title isn't whole: it is being written, or on its way
/// out, and what an interruption left of it goes after the next start.
namespace velmo {

class MessengerState;

namespace stickers {

inline constexpr std::size_t most_stickers = 200;
inline constexpr std::size_t largest_sticker = 1 << 20;

/// A picture that is to become a sticker. Whoever has its bytes keeps them until it is stored: a set may be
/// too large to copy.
struct NewSticker {
    ByteView picture;
    std::optional<std::string> emoji{};
};

/// How a set comes into the account.
enum class Origin : std::uint8_t {
    User, ///< it becomes one of the user's
    Peer, ///< one of the user's keeps its title; others are kept for a while
};

/// Stores a set, in place of what was there under its id. Empty when no sticker is left, NotAllowed for what
/// can't be an id. Takes a while: not on the messenger's own threads.
Result<StickerSet> store(MessengerState& state, const std::string& id, std::string_view title,
                         const std::vector<NewSticker>& stickers, Origin origin);

/// It is gone at once. Its pictures stay until somebody tidies.
Result<> remove(MessengerState& state, const std::string& id);
/// Deletes what belongs to no set any more.
Result<> tidy(MessengerState& state);
/// From now on, what an earlier run was still writing belongs to none.
Result<> give_up_unfinished(MessengerState& state);
/// Tidies in the background, and with the GIFs too.
void go_on_tidying(MessengerState& state);

sqlite::Result<std::optional<StickerSet>> find(sqlite::Connection& db, std::string_view id);
/// Notes that a sticker was sent.
sqlite::Result<void> note_use(sqlite::Connection& db, std::string_view set, std::string_view sha);
sqlite::Result<std::optional<Bytes>> picture(sqlite::Connection& db, std::string_view sha,
                                             std::optional<std::string_view> set);

/// The name by which a picture is known.
std::string name_of(ByteView picture);

} // namespace stickers
} // namespace velmo
