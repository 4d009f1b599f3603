#pragma once
#include "core/envelope.h"
#include "core/identity.h"

namespace velmo {

/// What the author of a group message signs. The record itself isn't sent: each receiver rebuilds it from the
/// envelope, so every field must arrive exactly as it was signed.
struct GroupRecord {
    std::int64_t v = 1;
    std::string conv;
    std::string id;
    std::int64_t ts = 0;
    std::string author;
    std::optional<std::string> name;
    std::string type;
    std::optional<std::string> text;
    std::optional<std::string> reply;
    std::optional<std::string> fwd;
    std::optional<std::vector<std::string>> mentions;
    std::optional<bool> everyone;
    std::optional<FileCore> file;
    std::optional<std::vector<std::string>> ids;
    std::optional<PollSpec> poll;
    std::optional<std::string> target;
    std::optional<std::vector<std::int64_t>> choices;
    bool operator==(const GroupRecord&) const = default;

    struct Signed {
        std::string text; ///< the record's canonical JSON
        Signature signature;
        PublicKey public_key;
    };

    std::string to_json() const;
    Signed sign(const Identity& author) const;
    /// The record, if text, signature and key belong together and the key is its author's.
    static std::optional<GroupRecord> verify(ByteView text, ByteView signature, ByteView public_key);
};

/// The record of a message; nothing if messages of this type or conversation aren't signed.
std::optional<GroupRecord> record_body(const Envelope& envelope, std::string_view author);
/// The envelope that first carried the record, without its signature.
Envelope envelope_of(const GroupRecord& record);

} // namespace velmo
