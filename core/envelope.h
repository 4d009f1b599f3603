#pragma once
#include "core/bytes.h"
#include "core/json.h"
#include "core/kinds.h"
#include "core/records.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <string_view>

namespace velmo {

enum class EnvelopeType : std::uint8_t {
    ContactRequest,
    ContactAccept,
    Conv,
    Text,
    Reaction,
    File,
    Receipt,
    Typing,
    Call,
    CallEnd,
    Delete,
    Profile,
    Xfer,
    SyncReq,
    SyncPage,
    FileAsk,
    FileHave,
    Status,
    Voice,
    FileGot,
    Note,
    StickerAsk,
    StickerHave,
    Vote,
    PollEnd,
    Edit,
};

/// What a type of envelope is and does, for everybody who decides by it.
struct EnvelopeTraits {
    std::string_view tag;   ///< its name on the wire
    bool notifies = false;  ///< can cause a notification; Envelope::notifies() knows the exceptions
    bool is_signed = false; ///< in groups, its author signs it, so that members can pass it on to each other
    /// The kind of message that it becomes in a chat; a text with a poll becomes a Poll.
    std::optional<MessageKind> message{};
};
constexpr EnvelopeTraits traits_of(EnvelopeType type) {
    switch (type) {
    case EnvelopeType::ContactRequest:
        return {.tag = "contact-request", .notifies = true};
    case EnvelopeType::ContactAccept:
        return {.tag = "contact-accept", .notifies = true};
    case EnvelopeType::Conv:
        return {.tag = "conv", .notifies = true};
    case EnvelopeType::Text:
        return {.tag = "text", .notifies = true, .is_signed = true, .message = MessageKind::Text};
    case EnvelopeType::Reaction:
        return {.tag = "reaction", .notifies = true};
    case EnvelopeType::File:
        return {.tag = "file", .notifies = true, .is_signed = true, .message = MessageKind::File};
    case EnvelopeType::Receipt:
        return {.tag = "receipt"};
    case EnvelopeType::Typing:
        return {.tag = "typing"};
    case EnvelopeType::Call:
        return {.tag = "call"};
    case EnvelopeType::CallEnd:
        return {.tag = "call-end"};
    case EnvelopeType::Delete:
        return {.tag = "delete", .is_signed = true};
    case EnvelopeType::Profile:
        return {.tag = "profile"};
    case EnvelopeType::Xfer:
        return {.tag = "xfer"};
    case EnvelopeType::SyncReq:
        return {.tag = "sync-req"};
    case EnvelopeType::SyncPage:
        return {.tag = "sync-page"};
    case EnvelopeType::FileAsk:
        return {.tag = "file-ask"};
    case EnvelopeType::FileHave:
        return {.tag = "file-have"};
    case EnvelopeType::Status:
        return {.tag = "status"};
    case EnvelopeType::Voice:
        return {.tag = "voice"};
    case EnvelopeType::FileGot:
        return {.tag = "file-got"};
    case EnvelopeType::Note:
        return {.tag = "note"};
    case EnvelopeType::StickerAsk:
        return {.tag = "sticker-ask"};
    case EnvelopeType::StickerHave:
        return {.tag = "sticker-have"};
    case EnvelopeType::Vote:
        return {.tag = "vote", .is_signed = true};
    case EnvelopeType::PollEnd:
        return {.tag = "poll-end", .is_signed = true};
    case EnvelopeType::Edit:
        return {.tag = "edit", .is_signed = true};
    }
    return {};
}
constexpr std::string_view tag_of(EnvelopeType type) { return traits_of(type).tag; }

/// The number of types; their values count from 0.
inline constexpr std::uint8_t envelope_types = [] {
    std::uint8_t count = 0;
    while (!tag_of(static_cast<EnvelopeType>(count)).empty())
        ++count;
    return count;
}();
/// Returns nothing for a tag of a later version.
std::optional<EnvelopeType> envelope_type_of(std::string_view tag);

/// Why a record couldn't be read, naming the field or the position. For logs and tests, never shown to users.
struct ReadError {
    std::string message;
};

/// What one account sends another, whatever its type. Any field may be present on any type; the code that
/// sends and receives a type decides which ones it uses.
struct Envelope {
    std::int64_t v = 1;
    EnvelopeType type = EnvelopeType::Text;
    std::string id;
    std::int64_t ts = 0; ///< milliseconds since 1970, UTC
    std::optional<std::string> conv;
    std::optional<std::string> conv_kind;
    std::optional<std::string> name;
    std::optional<std::string> ik;
    std::optional<std::string> account;
    std::optional<std::string> intro;
    std::optional<std::string> text;
    std::optional<std::string> reply;
    std::optional<std::string> fwd;
    std::optional<std::vector<std::string>> mentions;
    std::optional<std::string> replies_to;
    std::optional<bool> everyone;
    std::optional<std::string> photo;
    std::optional<std::string> photo_id;
    std::optional<std::string> target;
    std::optional<std::string> emoji;
    std::optional<bool> on;
    std::optional<std::vector<std::string>> ids;
    std::optional<std::string> state;
    std::optional<FileRef> file;
    std::optional<PollSpec> poll;
    std::optional<std::vector<std::int64_t>> choices;
    std::optional<std::string> title;
    std::optional<std::vector<Member>> members;
    std::optional<std::int64_t> timer;
    std::optional<bool> history;
    std::optional<std::string> sig;
    std::optional<std::string> spk;
    std::optional<std::string> cursor;
    std::optional<std::vector<SignedRecord>> recs;
    std::optional<std::string> next;
    std::optional<std::int64_t> until;
    std::optional<std::int64_t> have;
    std::optional<std::string> room;
    std::optional<bool> video;
    std::optional<std::int64_t> since;
    bool operator==(const Envelope&) const = default;

    /// A new envelope with its own id and the current time.
    static Envelope make(EnvelopeType type);

    std::string to_json() const;
    /// Fails on unknown types, on known keys whose values have the wrong type, and on repeated keys; such an
    /// envelope is stored until a later version of velmo can read it. Unknown keys are ignored.
    static std::expected<Envelope, ReadError> from_json(ByteView json);

    /// Whether the message deserves a notification, and whether it mentions this account.
    bool notifies() const;
    bool mentions_account(std::string_view account_id) const;
    /// What the server is told about notifying: "request", true or false.
    json::Value notify_value() const;
};

} // namespace velmo
