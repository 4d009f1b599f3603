#pragma once
#include "core/bytes.h"
#include "messenger/operation.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The user's stickers and saved GIFs. Complete sets are stored in the account's data; sets that arrived with
/// a received sticker are kept for a while in case the user adds them. Fetching a set from others is reported
/// as StickerFetch (see messenger/event.h); after other operations, read the data again.
namespace velmo {

class Messenger;

struct StickerSet {
    std::string id;
    std::string title; ///< never empty
    bool added = false;
    std::int64_t count = 0;
    bool operator==(const StickerSet&) const = default;
};

struct Sticker {
    std::string set;
    std::string sha; ///< identifies the sticker by its picture
    std::optional<std::string> emoji;
    int width = 0;
    int height = 0;
    bool animated = false;
    bool operator==(const Sticker&) const = default;
};

struct SavedGif {
    std::string sha;
    int width = 0;
    int height = 0;
    bool operator==(const SavedGif&) const = default;
};

namespace views {

/// The user's sets in their order.
Result<std::vector<StickerSet>> sticker_sets(const Messenger& messenger);
/// Also finds sets that the user hasn't added.
std::optional<StickerSet> sticker_set(const Messenger& messenger, std::string_view id);
Result<std::vector<Sticker>> stickers_of(const Messenger& messenger, std::string_view set);
/// The stickers sent last, with the latest first.
Result<std::vector<Sticker>> recent_stickers(const Messenger& messenger);
/// The latest first.
Result<std::vector<SavedGif>> saved_gifs(const Messenger& messenger);
bool has_gif(const Messenger& messenger, std::string_view sha);

/// Looks in the given set first, then in all others. Fails with NotHere if there is no such picture.
Operation<Bytes> sticker_picture(const Messenger& messenger, std::string set, std::string sha);
Operation<Bytes> gif_picture(const Messenger& messenger, std::string sha);

/// The names of Telegram sticker sets in a text: from links or, if there are none, from plain names.
std::vector<std::string> sticker_set_names(std::string_view text);

/// The files that a set would be made from: the given ones, with each folder replaced by its files. Reads
/// from disk.
std::vector<std::filesystem::path> files_for_stickers(const std::vector<std::filesystem::path>& chosen);

} // namespace views

namespace operations {

struct ImportedSet {
    StickerSet set;
    std::size_t skipped = 0; ///< animated ones, and files that aren't pictures
    std::size_t failed = 0;  ///< couldn't be fetched
};
/// Adds a public sticker set from Telegram by its name. The account server fetches it.
Operation<ImportedSet> import_sticker_set(Messenger& messenger, std::string name);
/// Creates a set from up to 200 pictures. Fails with Empty if none of the files is a picture.
Operation<StickerSet> make_sticker_set(Messenger& messenger, std::string title,
                                       std::vector<std::filesystem::path> files);
/// Asks the people in a chat for the complete set of a sticker that one of them sent, and returns the set's
/// id. Fails with NotHere unless the message is a sticker from a set. Repeated requests have no effect while
/// one is pending.
Operation<std::string> request_sticker_set(Messenger& messenger, std::string message);
/// The user no longer wants the set. If it has already started to arrive, it is still completed.
Operation<> give_up_sticker_set(Messenger& messenger, std::string set);
/// Adds a set that arrived with a sticker to the user's own.
Operation<> add_sticker_set(Messenger& messenger, std::string set);
Operation<> rename_sticker_set(Messenger& messenger, std::string set, std::string title);
/// Moves one of the user's sets by this many places; negative numbers move it up.
Operation<> move_sticker_set(Messenger& messenger, std::string set, int places);
Operation<> remove_sticker_set(Messenger& messenger, std::string set);
Operation<> remove_sticker(Messenger& messenger, std::string set, std::string sha);

/// Saves a picture file as a GIF. Returns false if it isn't a picture or is too large.
Operation<bool> add_gif(Messenger& messenger, std::filesystem::path file);
/// Does the same with the picture of a message.
Operation<bool> keep_gif(Messenger& messenger, Bytes picture);
Operation<> remove_gif(Messenger& messenger, std::string sha);
Operation<> remove_all_gifs(Messenger& messenger);

/// Returns the id of the new message. Fails with NotHere if the user doesn't have this sticker or GIF.
Operation<std::string> send_sticker(Messenger& messenger, std::string conversation,
                                    std::optional<std::string> reply, std::string set, std::string sha);
Operation<std::string> send_gif(Messenger& messenger, std::string conversation,
                                std::optional<std::string> reply, std::string sha);

} // namespace operations
} // namespace velmo
