#pragma once
#include "core/bytes.h"
#include "messenger/operation.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The user's stickers and saved GIFs. A set lies whole in the account's data; those that came along with a
/// received sticker are kept for a while, until the user adds them. What is fetched from others comes as
/// StickerFetch (see messenger/event.h); everything else is read anew after an operation.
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
    std::string sha; ///< of its picture, by which it is known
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

/// The user's sets, in their order.
Result<std::vector<StickerSet>> sticker_sets(const Messenger& messenger);
/// Also one that the user hasn't added.
std::optional<StickerSet> sticker_set(const Messenger& messenger, std::string_view id);
Result<std::vector<Sticker>> stickers_of(const Messenger& messenger, std::string_view set);
/// Those that were sent last, the latest first.
Result<std::vector<Sticker>> recent_stickers(const Messenger& messenger);
/// The latest first.
Result<std::vector<SavedGif>> saved_gifs(const Messenger& messenger);
bool has_gif(const Messenger& messenger, std::string_view sha);

/// Out of that set, or else out of any other. NotHere when there is none.
Operation<Bytes> sticker_picture(const Messenger& messenger, std::string set, std::string sha);
Operation<Bytes> gif_picture(const Messenger& messenger, std::string sha);

/// The names of Telegram sticker sets in a text, by their links or, without any link, by themselves.
std::vector<std::string> sticker_set_names(std::string_view text);

/// The files of which a set would be made: these, and in the place of a folder those in it. Looks at the
/// drive.
std::vector<std::filesystem::path> files_for_stickers(const std::vector<std::filesystem::path>& chosen);

} // namespace views

namespace operations {

struct ImportedSet {
    StickerSet set;
    std::size_t skipped = 0; ///< that move, or are no pictures
    std::size_t failed = 0;  ///< that didn't come
};
/// Adds a public set of Telegram by its name. The account server fetches it.
Operation<ImportedSet> import_sticker_set(Messenger& messenger, std::string name);
/// Makes a set of pictures, of which there may be 200. Empty when none of the files is one.
Operation<StickerSet> make_sticker_set(Messenger& messenger, std::string title,
                                       std::vector<std::filesystem::path> files);
/// Asks the people of a chat for the whole set of a sticker that one of them sent, and gives the set's id.
/// NotHere unless the message is a sticker of a set. Nothing is asked twice at once.
Operation<std::string> request_sticker_set(Messenger& messenger, std::string message);
/// Nobody waits for it any more. A set that has begun to arrive comes all the same.
Operation<> give_up_sticker_set(Messenger& messenger, std::string set);
/// Takes over a set that came along with a sticker.
Operation<> add_sticker_set(Messenger& messenger, std::string set);
Operation<> rename_sticker_set(Messenger& messenger, std::string set, std::string title);
/// Moves a set of the user's by so many places, up for less than 0.
Operation<> move_sticker_set(Messenger& messenger, std::string set, int places);
Operation<> remove_sticker_set(Messenger& messenger, std::string set);
Operation<> remove_sticker(Messenger& messenger, std::string set, std::string sha);

/// Adds a picture file to the saved GIFs. False when it is none, or too large.
Operation<bool> add_gif(Messenger& messenger, std::filesystem::path file);
/// The same with the picture of a message.
Operation<bool> keep_gif(Messenger& messenger, Bytes picture);
Operation<> remove_gif(Messenger& messenger, std::string sha);
Operation<> remove_all_gifs(Messenger& messenger);

/// Gives the id of the new message. NotHere for what isn't among the user's.
Operation<std::string> send_sticker(Messenger& messenger, std::string conversation,
                                    std::optional<std::string> reply, std::string set, std::string sha);
Operation<std::string> send_gif(Messenger& messenger, std::string conversation,
                                std::optional<std::string> reply, std::string sha);

} // namespace operations
} // namespace velmo
