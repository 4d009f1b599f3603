#include "core/base64url.h"
#include "core/secret.h"
#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/stickers.h"
#include "messenger/stickers/fitting.h"
#include "messenger/stickers/gifs.h"
#include "messenger/stickers/sets.h"
#include "messenger/transfers/new_content.h"
#include "messenger/transfers/transfers.h"

#include <algorithm>

/// Stickers and GIFs that the user makes from picture files.
namespace velmo {

namespace fs = std::filesystem;

namespace {

constexpr std::int64_t largest_picture_file = 64 << 20;

/// The files in a folder, sorted by name. Hidden files, links and subfolders don't count.
std::vector<fs::path> files_in(const fs::path& folder) {
    std::vector<fs::path> files;
    std::error_code error;
    for (const auto& entry :
         fs::directory_iterator(folder, fs::directory_options::skip_permission_denied, error))
        if (entry.symlink_status(error).type() == fs::file_type::regular &&
            !entry.path().filename().string().starts_with('.'))
            files.push_back(entry.path());
    std::ranges::sort(files, {}, [](const fs::path& file) {
        return std::pair(text::lower(file.filename().string()), file);
    });
    return files;
}

Result<Bytes> read(const fs::path& file, std::int64_t largest) {
    const auto content = TRY(NewContent::open(file));
    if (content.size() > largest)
        return std::unexpected(MessengerError::TooBig);
    return content.read(0, static_cast<std::size_t>(content.size()));
}

awaitable<Result<StickerSet>> make_set(std::shared_ptr<MessengerState> state, std::string title,
                                       std::vector<fs::path> paths) {
    std::vector<Bytes> pictures;
    for (const auto& file : co_await on(state->workers, [&] { return views::files_for_stickers(paths); })) {
        auto picture = co_await on(state->workers, [&]() -> std::optional<Bytes> {
            auto bytes = read(file, largest_picture_file);
            return bytes ? stickers::fit(state->transfers.desktop.get(), std::move(*bytes)) : std::nullopt;
        });
        if (picture)
            pictures.push_back(std::move(*picture));
    }
    std::vector<stickers::NewSticker> set;
    set.reserve(pictures.size());
    for (const auto& picture : pictures)
        set.push_back({.picture = picture});
    co_return co_await on(state->workers, [&] {
        return stickers::store(*state, "x:" + b64url(random_bytes<16>()), title, set, stickers::Origin::User);
    });
}

Result<bool> keep(MessengerState& state, const Bytes& picture) {
    return TRY(state.store->write([&](sqlite::Connection& db) { return gifs::save(db, picture); }));
}

awaitable<Result<bool>> add_gif(std::shared_ptr<MessengerState> state, fs::path file) {
    co_return co_await on(state->workers, [&]() -> Result<bool> {
        auto picture = read(file, gifs::largest);
        if (!picture)
            return picture.error() == MessengerError::TooBig ? Result<bool>(false)
                                                             : std::unexpected(picture.error());
        return keep(*state, stickers::as_kept_gif(state->transfers.desktop.get(), std::move(*picture)));
    });
}

awaitable<Result<bool>> keep_gif(std::shared_ptr<MessengerState> state, Bytes picture) {
    co_return co_await on(state->workers, [&] { return keep(*state, picture); });
}

} // namespace

/// Limited to the size of a set before anything is checked for being a picture.
std::vector<fs::path> views::files_for_stickers(const std::vector<fs::path>& chosen) {
    std::vector<fs::path> files;
    std::error_code error;
    for (const auto& path : chosen) {
        if (fs::symlink_status(path, error).type() == fs::file_type::directory)
            std::ranges::copy(files_in(path), std::back_inserter(files));
        else
            files.push_back(path);
    }
    if (files.size() > stickers::most_stickers)
        files.resize(stickers::most_stickers);
    return files;
}

Operation<StickerSet> operations::make_sticker_set(Messenger& messenger, std::string title,
                                                   std::vector<fs::path> files) {
    return in_own_time(messenger.state(), make_set, std::move(title), std::move(files));
}
Operation<bool> operations::add_gif(Messenger& messenger, fs::path file) {
    return in_own_time(messenger.state(), velmo::add_gif, std::move(file));
}
Operation<bool> operations::keep_gif(Messenger& messenger, Bytes picture) {
    return in_own_time(messenger.state(), velmo::keep_gif, std::move(picture));
}

} // namespace velmo
