#pragma once
#include "messenger/stickers/sets.h"

#include <optional>

/// A complete sticker set as a single file for sending it to another PC: "VELMOSTK", one byte for the
/// version, the length of the manifest in four bytes, the manifest as JSON, and the pictures in the same
/// order.
namespace velmo::stickers {

inline constexpr std::size_t largest_pack = 64 << 20;

struct Pack {
    std::string id;
    std::string title;
    std::vector<NewSticker> stickers;
};

/// Includes as many stickers as fit.
Bytes write_pack(const Pack& pack);
/// Reads an untrusted file, without copying its pictures. Returns nothing if it isn't a pack; pictures that
/// don't match the manifest are left out.
std::optional<Pack> read_pack(ByteView file);

} // namespace velmo::stickers
