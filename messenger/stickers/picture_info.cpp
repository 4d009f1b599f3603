#include "messenger/stickers/picture_info.h"

#include <algorithm>
#include <cstdint>
#include <string>

namespace velmo::stickers {
namespace {

/// Reads a picture's bytes in order. Past the end, everything is 0.
class Reader {
public:
    explicit Reader(ByteView bytes, std::size_t place = 0) : m_bytes(bytes), m_place(place) {}

    bool has(std::size_t count) const {
        return m_place <= m_bytes.size() && m_bytes.size() - m_place >= count;
    }
    std::uint8_t byte(std::size_t ahead = 0) const { return has(ahead + 1) ? m_bytes[m_place + ahead] : 0; }
    std::uint32_t big_endian(std::size_t ahead, int count) const {
        std::uint32_t value = 0;
        for (int i = 0; i < count; ++i)
            value = value << 8 | byte(ahead + static_cast<std::size_t>(i));
        return value;
    }
    std::uint32_t little_endian(std::size_t ahead, int count) const {
        std::uint32_t value = 0;
        for (int i = count; i-- > 0;)
            value = value << 8 | byte(ahead + static_cast<std::size_t>(i));
        return value;
    }
    bool is(std::string_view word, std::size_t ahead = 0) const {
        return has(ahead + word.size()) &&
               std::ranges::equal(
                   word, m_bytes.subspan(m_place + ahead, word.size()),
                   [](char letter, std::uint8_t byte) { return std::uint8_t(letter) == byte; });
    }
    void skip(std::size_t count) { m_place = has(count) ? m_place + count : m_bytes.size() + 1; }

private:
    ByteView m_bytes;
    std::size_t m_place;
};

PictureInfo png(ByteView picture) {
    Reader reader(picture, 8);
    PictureInfo info{.mime = "image/png"};
    if (!reader.is("IHDR", 4))
        return info;
    info.width = static_cast<int>(std::min(reader.big_endian(8, 4), 0x7fffffffU));
    info.height = static_cast<int>(std::min(reader.big_endian(12, 4), 0x7fffffffU));
    for (; reader.has(8) && !reader.is("IDAT", 4); reader.skip(std::size_t(12) + reader.big_endian(0, 4)))
        if (reader.is("acTL", 4))
            info.animated = reader.big_endian(8, 4) > 1;
    return info;
}

PictureInfo jpeg(ByteView picture) {
    PictureInfo info{.mime = "image/jpeg"};
    Reader reader(picture, 2);
    while (reader.has(4) && reader.byte() == 0xff) {
        const auto marker = reader.byte(1);
        if (marker == 0xff) { // padding
            reader.skip(1);
            continue;
        }
        // Markers that start a frame, each of which states the size.
        if (marker >= 0xc0 && marker <= 0xcf && marker != 0xc4 && marker != 0xc8 && marker != 0xcc) {
            info.height = static_cast<int>(reader.big_endian(5, 2));
            info.width = static_cast<int>(reader.big_endian(7, 2));
            break;
        }
        reader.skip(std::size_t(2) + reader.big_endian(2, 2));
    }
    return info;
}

std::size_t size_of_colours(std::uint8_t flags) { return flags & 0x80 ? 3U << ((flags & 7) + 1) : 0; }

void skip_blocks(Reader& reader) {
    for (; reader.has(1) && reader.byte() != 0; reader.skip(std::size_t(1) + reader.byte()))
        ;
    reader.skip(1);
}

PictureInfo gif(ByteView picture) {
    Reader reader(picture);
    PictureInfo info{.mime = "image/gif",
                     .width = static_cast<int>(reader.little_endian(6, 2)),
                     .height = static_cast<int>(reader.little_endian(8, 2))};
    reader.skip(13 + size_of_colours(reader.byte(10)));
    for (int frames = 0; reader.has(1);) {
        if (reader.byte() == 0x21) {
            reader.skip(2);
        } else if (reader.byte() == 0x2c) {
            info.animated = ++frames == 2;
            if (info.animated)
                break;
            reader.skip(11 + size_of_colours(reader.byte(9)));
        } else {
            break;
        }
        skip_blocks(reader);
    }
    return info;
}

PictureInfo webp(ByteView picture) {
    Reader reader(picture, 12);
    PictureInfo info{.mime = "image/webp"};
    if (reader.is("VP8X")) {
        info.width = static_cast<int>(reader.little_endian(12, 3)) + 1;
        info.height = static_cast<int>(reader.little_endian(15, 3)) + 1;
    } else if (reader.is("VP8L")) {
        const auto sides = reader.little_endian(9, 4);
        info.width = static_cast<int>(sides & 0x3fff) + 1;
        info.height = static_cast<int>(sides >> 14 & 0x3fff) + 1;
    } else if (reader.is("VP8 ")) {
        info.width = static_cast<int>(reader.little_endian(14, 2) & 0x3fff);
        info.height = static_cast<int>(reader.little_endian(16, 2) & 0x3fff);
    }
    for (int frames = 0; reader.has(8) && frames < 2;) {
        if (reader.is("ANMF"))
            info.animated = ++frames == 2;
        const std::size_t size = reader.little_endian(4, 4);
        reader.skip(8 + size + size % 2);
    }
    return info;
}

PictureInfo read(ByteView picture) {
    const Reader reader(picture);
    if (reader.is("\x89PNG\r\n\x1a\n"))
        return png(picture);
    if (reader.is("\xff\xd8\xff"))
        return jpeg(picture);
    if (reader.is("GIF89a") || reader.is("GIF87a"))
        return gif(picture);
    if (reader.is("RIFF") && reader.is("WEBP", 8))
        return webp(picture);
    return {};
}

} // namespace

std::optional<PictureInfo> look_at(ByteView picture) {
    const auto info = read(picture);
    return info.width > 0 && info.height > 0 ? std::optional(info) : std::nullopt;
}

} // namespace velmo::stickers
