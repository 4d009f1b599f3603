#pragma once
#include "core/json.h"
#include "core/secret.h"
#include "server/http.h"

#include <expected>
#include <filesystem>

namespace velmo::server {

/// Sticker sets for importing: each is a folder of pictures whose names, without the extension, are their
/// emoji.
class Stickers {
public:
    explicit Stickers(std::filesystem::path folder) : m_folder(std::move(folder)) {}

    /// "title", "name" and "stickers" of a set, or the code of a refusal.
    std::expected<json::Object, std::string> find(std::string_view name) const;
    /// A picture, identified by the "file" and "get" values from find().
    HttpReply picture(std::string_view file, std::string_view token) const;

private:
    std::string token_of(std::string_view file) const;

    std::filesystem::path m_folder;
    Secret<32> m_key = Secret<32>::random();
};

} // namespace velmo::server
