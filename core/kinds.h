#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

/// The kinds of things, and the states they can be in. Code that depends on one uses a `switch` without a
/// `default`, so that a new value doesn't compile until every place has handled it.
///
/// In the database and on the wire they are words. unlisted<Kind>() says how words of later versions are
/// treated.
namespace velmo {

enum class ChatKind : std::uint8_t { Direct, Secret, Group };

enum class MessageKind : std::uint8_t { Text, File, Poll, System, Call, Other };

enum class MessageStatus : std::uint8_t {
    Queued,
    Sent,
    Delivered,
    Read,
    Failed,
    Received, ///< from somebody else, not seen yet
    Seen,
};

enum class FileKind : std::uint8_t {
    File,
    Image,
    Voice,
    Round, ///< a video message
    Sticker,
    StickerSet,
};

enum class FileState : std::uint8_t {
    Remote,       ///< not fetched yet
    Transferring, ///< being downloaded
    Uploading,
    Complete,
    Saved, ///< in the user's own folder
    Deleted,
    Failed,
};

enum class ContactState : std::uint8_t {
    Active,
    Pending, ///< the user sent a request and waits for the answer
    Request, ///< they sent a request, and the user hasn't answered
    Blocked,
    Other,
};

/// What people may change in a group:
///  - the owner may change everything, but can't hand over ownership: when the owner leaves, the
///    longest-serving admin follows;
///  - admins may change everything except roles and the people who have one;
///  - everybody else may change nothing, unless nobody has a role. Then everybody may change everything, and
///    the first person to assign a role becomes the owner.
enum class GroupRole : std::uint8_t { Owner, Admin, Member };

constexpr std::string_view word_of(ChatKind kind) {
    switch (kind) {
    case ChatKind::Direct:
        return "direct";
    case ChatKind::Secret:
        return "secret";
    case ChatKind::Group:
        return "group";
    }
    return {};
}

/// What a kind of message means, for everybody who decides by it. How each kind looks stands with the code
/// that shows it.
struct MessageTraits {
    std::string_view word;
    bool is_event = false;    ///< a line of velmo's own, such as "You left", and not something people wrote
    bool is_newest = false;   ///< counts as the newest message of its chat, whose preview the chat list shows
    bool is_searched = false; ///< the search finds its text; a new such kind needs a step in store/schema.cpp
    bool is_editable = false; ///< its author can replace the text
    bool can_be_forwarded = false; ///< to other chats
};
constexpr MessageTraits traits_of(MessageKind kind) {
    switch (kind) {
    case MessageKind::Text:
        return {.word = "text",
                .is_newest = true,
                .is_searched = true,
                .is_editable = true,
                .can_be_forwarded = true};
    case MessageKind::File:
        return {.word = "file",
                .is_newest = true,
                .is_searched = true,
                .is_editable = true,
                .can_be_forwarded = true};
    case MessageKind::Poll:
        return {.word = "poll", .is_newest = true, .is_searched = true};
    case MessageKind::System:
        return {.word = "system", .is_event = true};
    case MessageKind::Call:
        return {.word = "call", .is_event = true};
    case MessageKind::Other:
        break;
    }
    return {};
}
constexpr std::string_view word_of(MessageKind kind) { return traits_of(kind).word; }

constexpr std::string_view word_of(MessageStatus status) {
    switch (status) {
    case MessageStatus::Queued:
        return "queued";
    case MessageStatus::Sent:
        return "sent";
    case MessageStatus::Delivered:
        return "delivered";
    case MessageStatus::Read:
        return "read";
    case MessageStatus::Failed:
        return "failed";
    case MessageStatus::Received:
        return "received";
    case MessageStatus::Seen:
        return "seen";
    }
    return {};
}

constexpr std::string_view word_of(FileKind kind) {
    switch (kind) {
    case FileKind::File:
        return "file";
    case FileKind::Image:
        return "image";
    case FileKind::Voice:
        return "voice";
    case FileKind::Round:
        return "round";
    case FileKind::Sticker:
        return "sticker";
    case FileKind::StickerSet:
        return "stickers";
    }
    return {};
}

constexpr std::string_view word_of(FileState state) {
    switch (state) {
    case FileState::Remote:
        return "remote";
    case FileState::Transferring:
        return "transferring";
    case FileState::Uploading:
        return "uploading";
    case FileState::Complete:
        return "complete";
    case FileState::Saved:
        return "saved";
    case FileState::Deleted:
        return "deleted";
    case FileState::Failed:
        return "failed";
    }
    return {};
}

constexpr std::string_view word_of(ContactState state) {
    switch (state) {
    case ContactState::Active:
        return "active";
    case ContactState::Pending:
        return "pending";
    case ContactState::Request:
        return "request";
    case ContactState::Blocked:
        return "blocked";
    case ContactState::Other:
        break;
    }
    return {};
}

/// Plain members have no word: rows and envelopes leave the role out.
constexpr std::string_view word_of(GroupRole role) {
    switch (role) {
    case GroupRole::Owner:
        return "owner";
    case GroupRole::Admin:
        return "admin";
    case GroupRole::Member:
        break;
    }
    return {};
}

/// How to treat a word that word_of() never returns.
template <class Kind> constexpr Kind unlisted(std::string_view word) = delete;
template <> constexpr ChatKind unlisted(std::string_view) { return ChatKind::Direct; }
template <> constexpr MessageKind unlisted(std::string_view) { return MessageKind::Other; }
template <> constexpr MessageStatus unlisted(std::string_view word) {
    return word == "history" ? MessageStatus::Seen : MessageStatus::Received;
}
template <> constexpr FileKind unlisted(std::string_view) { return FileKind::File; }
template <> constexpr FileState unlisted(std::string_view) { return FileState::Remote; }
template <> constexpr ContactState unlisted(std::string_view) { return ContactState::Other; }
template <> constexpr GroupRole unlisted(std::string_view) { return GroupRole::Member; }

template <class Kind> constexpr Kind kind_of(std::string_view word) {
    for (std::uint8_t value = 0;; ++value) {
        const auto listed = word_of(static_cast<Kind>(value));
        if (listed.empty())
            return unlisted<Kind>(word);
        if (listed == word)
            return static_cast<Kind>(value);
    }
}

/// A kind or state as stored in a row. Use it like the enum; a word of a later version is kept when the row
/// is written back.
template <class Kind> class Word {
public:
    Word() : Word(Kind()) {}
    Word(Kind kind) : m_kind(kind), m_text(word_of(kind)) {} // NOLINT: made to convert
    explicit Word(std::string text) : m_kind(kind_of<Kind>(text)), m_text(std::move(text)) {}

    operator Kind() const { return m_kind; } // NOLINT: made to convert
    const std::string& text() const { return m_text; }

    bool operator==(const Word&) const = default;
    bool operator==(Kind kind) const { return m_kind == kind; }

private:
    Kind m_kind;
    std::string m_text;
};

} // namespace velmo
