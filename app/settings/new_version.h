#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace velmo {

/// A version of velmo, as described by the document that names the latest one.
struct NewVersion {
    std::string version;
    std::string url; ///< where to get it; always https
    std::optional<std::string> sha256{};

    bool operator==(const NewVersion&) const = default;

    /// Returns nothing if the document is invalid.
    static std::optional<NewVersion> parse(std::string_view document);
    /// Fetches the document from a website or reads a file. The error completes a sentence. Blocks for twenty
    /// seconds at most.
    static std::expected<NewVersion, std::string> find(const std::string& address);
};

/// Whether a version is later than the program's own. Its parts are compared as numbers; anything else counts
/// as 0.
bool is_newer(std::string_view version, std::string_view own);

} // namespace velmo
