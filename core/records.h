#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// The records inside an envelope. They are plain data: reading them only checks JSON types, and the code
/// that uses a value must check what it means. Fields named "key", "sig" and the like hold base64url texts.
namespace velmo {

struct StickerRef {
    std::string set;
    std::string title;
    std::optional<std::string> emoji;
    bool operator==(const StickerRef&) const = default;
};

/// A description of a file without the means to fetch it: the form that group records sign.
struct FileCore {
    std::string id;
    std::string name;
    std::string mime;
    std::int64_t size = 0;
    std::string kind; ///< "image", "voice", "round", "sticker", "stickers" or "file"
    std::string sha256;
    std::optional<std::string> thumb;
    std::optional<double> duration;
    std::optional<StickerRef> sticker;
    bool operator==(const FileCore&) const = default;
};

/// A file and the ways to fetch its content.
struct FileRef {
    std::string id;
    std::string name;
    std::string mime;
    std::int64_t size = 0;
    std::string kind;
    std::string sha256;
    std::optional<std::string> thumb;
    std::optional<std::string> key;
    std::optional<std::string> blob;
    std::optional<std::string> get;
    std::optional<std::string> inline_content; ///< wire key "inline"
    std::optional<double> duration;
    std::optional<StickerRef> sticker;
    bool operator==(const FileRef&) const = default;

    FileCore core() const;
    /// The file without any way to fetch its content.
    static FileRef from_core(FileCore core);
};

struct PollSpec {
    static constexpr std::size_t longest_question = 300, longest_option = 100; ///< in clusters
    static constexpr std::size_t fewest_options = 2, most_options = 12;

    std::string q;
    std::vector<std::string> opts;
    std::optional<bool> multi;
    bool operator==(const PollSpec&) const = default;

    /// The poll with trimmed and clipped texts and without repeated options; nothing if it isn't a valid
    /// poll.
    std::optional<PollSpec> normalize() const;
    /// The options that count as a vote in this poll.
    std::vector<std::int64_t> clean_choices(const std::vector<std::int64_t>& choices) const;
};

struct Member {
    std::string account;
    std::string ik;
    std::optional<std::string> name;
    std::optional<std::string> role; ///< "owner" or "admin"
    std::optional<std::int64_t> added_at;
    bool operator==(const Member&) const = default;
};

/// A group record by itself, with its signature and its signer's key.
struct SignedRecord {
    std::string rec;
    std::string sig;
    std::string spk;
    bool operator==(const SignedRecord&) const = default;
};

} // namespace velmo
