#include "server/sticker_folders.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/text.h"
#include "platform/file_io.h"

#include <algorithm>

namespace velmo::server {

namespace {

constexpr std::size_t longest_name = 64;

bool is_set_name(std::string_view name) {
    auto allowed = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    };
    return !name.empty() && name.size() <= longest_name && std::ranges::all_of(name, allowed);
}

std::string_view format_of(const std::filesystem::path& picture) {
    auto ending = picture.extension();
    return ending == ".tgs" ? "animated" : ending == ".webm" ? "video" : "static";
}

/// Names aren't case-sensitive, as on Telegram: somebody who knows a set only from a sticker only has its id.
std::filesystem::path folder_of(const std::filesystem::path& sets, std::string_view name) {
    std::error_code error;
    if (std::filesystem::exists(sets / name, error))
        return sets / name;
    for (const auto& entry : std::filesystem::directory_iterator(sets, error))
        if (text::lower(entry.path().filename().string()) == text::lower(name))
            return entry.path();
    return sets / name;
}

} // namespace

std::expected<json::Object, std::string> Stickers::find(std::string_view name) const {
    if (!is_set_name(name))
        return std::unexpected("bad_request");
    const auto folder = folder_of(m_folder, name);
    std::vector<std::filesystem::path> pictures;
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        pictures.push_back(entry.path());
    if (pictures.empty())
        return std::unexpected("not_found");
    std::ranges::sort(pictures);

    json::Array stickers;
    for (const auto& picture : pictures) {
        auto file = b64url(bytes_of(picture.lexically_relative(m_folder).string()));
        stickers.emplace_back(json::Object{{"format", format_of(picture)},
                                           {"file", file},
                                           {"get", token_of(file)},
                                           {"emoji", picture.stem().string()}});
    }
    const auto set = folder.filename().string();
    return json::Object{{"title", set}, {"name", set}, {"stickers", std::move(stickers)}};
}

std::string Stickers::token_of(std::string_view file) const {
    return b64url(hmac_sha256(m_key.view(), {bytes_of(file)}).view());
}

HttpReply Stickers::picture(std::string_view file, std::string_view token) const {
    // Only names that find() returned have a token, so none can lead out of the folder.
    auto path = b64url_decode(file);
    auto given = b64url_decode(token);
    if (!path || !given || Secret<32>::from(*given) != hmac_sha256(m_key.view(), {bytes_of(file)}))
        return {.status = 404};
    auto bytes = files::read(m_folder / text_of(*path));
    if (!bytes || !*bytes)
        return {.status = 404};
    return {.body = std::string(text_of(**bytes))};
}

} // namespace velmo::server
