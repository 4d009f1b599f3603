#pragma once
#include "messenger/stickers/sets.h"

#include <optional>

/// A whole sticker set as one file, which goes from one PC to another: "VELMOSTK", a byte for the version,
/// the length of a manifest in four bytes, the manifest as JSON, and the pictures in its order.
namespace velmo::stickers {

inline constexpr std::size_t largest_pack = 64 << 20;

struct Pack {
    std::string id;
    std::string title;
    std::vector<NewSticker> stickers;
};

/// With as many stickers as fit.
Bytes write_pack(const Pack& pack);
/// What somebody else wrote; its pictures stay in the file. None unless it is a pack; pictures that aren't
/// what the manifest says are left out.
std::optional<Pack> read_pack(ByteView file);

} // namespace velmo::stickers
