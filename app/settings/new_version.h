#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace velmo {

/// A version of velmo, as the document tells that names the newest one.
struct NewVersion {
    std::string version;
    std::string url; ///< where to get it; https
    std::optional<std::string> sha256{};

    bool operator==(const NewVersion&) const = default;

    /// None when the document isn't one.
    static std::optional<NewVersion> parse(std::string_view document);
    /// Asks a website, or reads a file. An error says why not, as the end of a sentence. Blocks, for twenty
    /// seconds at most.
    static std::expected<NewVersion, std::string> find(const std::string& address);
};

/// Whether a version comes after the program's own. Its parts are compared as numbers, and anything else
/// counts as 0.
bool is_newer(std::string_view version, std::string_view own);

} // namespace velmo
