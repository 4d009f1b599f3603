#include "messenger/stickers/fitting.h"

#include "messenger/desktop.h"
#include "messenger/stickers/sets.h"

#include <algorithm>

namespace velmo::stickers {
namespace {

constexpr int longest_side = 512;
constexpr int side_of_gifs = 360;

} // namespace

std::optional<Bytes> fit(Desktop* desktop, Bytes picture) {
    const auto info = look_at(picture);
    if (!info)
        return std::nullopt;
    if (picture.size() <= largest_sticker && std::max(info->width, info->height) <= longest_side)
        return picture;
    if (!desktop)
        return std::nullopt;
    for (const int side : {longest_side, 384, 256, 192}) {
        auto smaller =
            info->animated ? desktop->moving_picture(picture, side) : desktop->still_picture(picture, side);
        if (smaller.empty())
            return std::nullopt;
        if (smaller.size() <= largest_sticker && look_at(smaller))
            return smaller;
    }
    return std::nullopt;
}

Bytes as_kept_gif(Desktop* desktop, Bytes picture) {
    const auto info = look_at(picture);
    if (!desktop || !info || !info->animated || info->mime == "image/gif")
        return picture;
    auto gif = desktop->moving_picture(picture, side_of_gifs);
    return gif.empty() ? picture : gif;
}

std::optional<Bytes> preview_of(Desktop* desktop, ByteView picture) {
    constexpr std::size_t largest = 3072;
    constexpr std::pair<int, int> sides_and_qualities[] = {{96, 50}, {72, 40}, {48, 35}};
    for (const auto& [side, quality] : sides_and_qualities) {
        auto preview = desktop ? desktop->small_picture(picture, side, quality) : Bytes();
        if (!preview.empty() && preview.size() <= largest)
            return preview;
    }
    return std::nullopt;
}

} // namespace velmo::stickers
