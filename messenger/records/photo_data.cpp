#include "messenger/records/photo_data.h"

#include "core/base64url.h"
#include "core/hash.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <span>

namespace velmo::photos {
namespace {

constexpr std::size_t largest = 24'576;
constexpr std::uint32_t longest_side = 1024;

std::uint32_t number(ByteView bytes) {
    std::uint32_t value = 0;
    for (auto byte : bytes)
        value = value << 8 | byte;
    return value;
}

bool fits(std::uint32_t width, std::uint32_t height) {
    return width >= 1 && width <= longest_side && height >= 1 && height <= longest_side;
}

/// A chunk consists of its length, its name, that many bytes, and a checksum.
bool is_still_png(ByteView file) {
    constexpr std::array<std::uint8_t, 8> signature{0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n'};
    if (file.size() < 24 || !std::ranges::equal(file.first(signature.size()), signature) ||
        text_of(file.subspan(12, 4)) != "IHDR" ||
        !fits(number(file.subspan(16, 4)), number(file.subspan(20, 4))))
        return false;
    for (auto rest = file.subspan(signature.size()); rest.size() >= 8;) {
        const auto name = text_of(rest.subspan(4, 4));
        if (name == "acTL") // the picture is animated
            return false;
        const std::size_t chunk = 12 + std::size_t{number(rest.first(4))};
        if (name == "IDAT" || name == "IEND" || chunk > rest.size())
            break;
        rest = rest.subspan(chunk);
    }
    return true;
}

/// Frame headers contain the size. The other markers in their range stand for tables.
bool is_frame(std::uint8_t marker) {
    return marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc;
}

bool is_jpeg(ByteView file) {
    if (file.size() < 3 || file[0] != 0xff || file[1] != 0xd8)
        return false;
    for (std::size_t at = 2; at + 1 < file.size();) {
        const auto marker = file[at + 1];
        if (file[at] != 0xff || marker == 0xff) {
            ++at;
            continue;
        }
        at += 2;
        if (marker == 0x01 || (marker >= 0xd0 && marker <= 0xd8)) // these have no content
            continue;
        // The picture data begins without a size.
        if (marker == 0xd9 || marker == 0xda || at + 7 > file.size())
            return false;
        if (is_frame(marker))
            return fits(number(file.subspan(at + 5, 2)), number(file.subspan(at + 3, 2)));
        at += number(file.subspan(at, 2));
    }
    return false;
}

} // namespace

std::string id_of(ByteView photo) {
    const auto digest = sha256(photo);
    return fmt::format("{:02x}", fmt::join(std::span(digest).first(8), ""));
}

bool is_usable(ByteView photo) { return photo.size() <= largest && (is_still_png(photo) || is_jpeg(photo)); }

std::optional<Bytes> named(std::string_view id, const std::optional<std::string>& carried) {
    auto photo = carried ? b64url_decode(*carried) : std::nullopt;
    if (!photo || !is_usable(*photo) || id_of(*photo) != id)
        return std::nullopt;
    return photo;
}

} // namespace velmo::photos
