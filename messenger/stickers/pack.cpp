#include "messenger/stickers/pack.h"

#include "core/ids.h"
#include "core/json.h"

#include <algorithm>

namespace velmo::stickers {
namespace {

constexpr std::string_view beginning = "VELMOSTK\x01";
constexpr std::size_t head_size = beginning.size() + 4;
constexpr std::size_t largest_manifest = 1 << 20;
constexpr int longest_side = 1024;

json::Object describe(const NewSticker& sticker) {
    const auto info = look_at(sticker.picture).value_or(PictureInfo());
    json::Object entry{{"sha", name_of(sticker.picture)}};
    if (sticker.emoji)
        entry.set("emoji", *sticker.emoji);
    entry.set("mime", info.mime);
    entry.set("w", info.width);
    entry.set("h", info.height);
    entry.set("size", static_cast<std::uint64_t>(sticker.picture.size()));
    return entry;
}

/// Others may write a record as the mere list of its values.
std::optional<json::Object> as_record(const json::Value& value, std::initializer_list<const char*> fields) {
    if (const auto* object = value.as_object())
        return *object;
    const auto* values = value.as_array();
    if (!values || values->size() != fields.size())
        return std::nullopt;
    json::Object record;
    auto next = values->begin();
    for (const auto* field : fields)
        record.set(field, *next++);
    return record;
}

std::optional<json::Object> read_manifest(ByteView file) {
    if (file.size() < head_size || file.size() > largest_pack ||
        !std::ranges::equal(beginning, file.first(beginning.size()),
                            [](char letter, std::uint8_t byte) { return std::uint8_t(letter) == byte; }))
        return std::nullopt;
    std::size_t length = 0;
    for (const auto byte : file.subspan(beginning.size(), 4))
        length = length << 8 | byte;
    if (length == 0 || length > largest_manifest || length > file.size() - head_size)
        return std::nullopt;
    const auto manifest = json::parse(text_of(file.subspan(head_size, length)));
    return manifest ? as_record(*manifest, {"id", "title", "stickers"}) : std::nullopt;
}

} // namespace

Bytes write_pack(const Pack& pack) {
    json::Array entries;
    Bytes pictures;
    for (const auto& sticker : pack.stickers) {
        if (entries.size() == most_stickers || sticker.picture.size() > largest_sticker ||
            pictures.size() + sticker.picture.size() > largest_pack - largest_manifest)
            continue;
        entries.emplace_back(describe(sticker));
        pictures.insert(pictures.end(), sticker.picture.begin(), sticker.picture.end());
    }
    const auto manifest =
        json::write(json::Object{{"id", pack.id}, {"title", pack.title}, {"stickers", std::move(entries)}});
    Bytes file(beginning.begin(), beginning.end());
    for (const int shift : {24, 16, 8, 0})
        file.push_back(static_cast<std::uint8_t>(manifest.size() >> shift));
    file.insert(file.end(), manifest.begin(), manifest.end());
    file.insert(file.end(), pictures.begin(), pictures.end());
    return file;
}

std::optional<Pack> read_pack(ByteView file) {
    const auto manifest = read_manifest(file);
    const auto* entries = manifest ? manifest->array("stickers") : nullptr;
    const auto id = manifest ? manifest->text("id") : std::nullopt;
    if (!entries || entries->size() > most_stickers || !id || !sticker_set_id_ok(*id))
        return std::nullopt;

    Pack pack{
        .id = std::string(*id), .title = std::string(manifest->text("title").value_or("")), .stickers = {}};
    std::size_t length = 0;
    for (const auto byte : file.subspan(beginning.size(), 4))
        length = length << 8 | byte;
    auto pictures = file.subspan(head_size + length);
    for (const auto& entry : *entries) {
        const auto sticker = as_record(entry, {"sha", "emoji", "mime", "w", "h", "size"});
        const auto size = sticker ? sticker->integer("size").value_or(0) : 0;
        if (size <= 0 || std::cmp_greater(size, std::min(largest_sticker, pictures.size())))
            break; // the position of the next picture is unknown
        const auto picture = pictures.first(static_cast<std::size_t>(size));
        pictures = pictures.subspan(picture.size());
        const auto info = look_at(picture);
        if (info && std::max(info->width, info->height) <= longest_side &&
            sticker->text("sha") == name_of(picture))
            pack.stickers.push_back(
                {.picture = picture,
                 .emoji = sticker->text("emoji").transform([](auto text) { return std::string(text); })});
    }
    return pack;
}

} // namespace velmo::stickers
