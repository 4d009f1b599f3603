/*
 * Makes ids and recognises their kinds. Messages and files get random ids, accounts get a
 * shortened hash, and conversations and sticker sets are told apart by prefix. The checks look
 * only at the form of an id, not at whether anything has it.
 */
#include "core/ids.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/secret.h"

#include <algorithm>
#include <chrono>

namespace velmo {

namespace {

constexpr std::string_view plain_characters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

bool consists_of(std::string_view text, std::string_view allowed) {
    return text.find_first_not_of(allowed) == std::string_view::npos;
}

} // namespace

std::int64_t now_ms() {
    using namespace std::chrono;
    const auto since_1970 = duration_cast<milliseconds>(system_clock::now().time_since_epoch());
    return std::max<std::int64_t>(since_1970.count(), 0);
}

// 12 bytes are 96 bits; at 6 bits a character that makes 16 characters without padding.
std::string new_message_id() { return b64url(random_bytes<12>()); }

std::string new_file_id() { return b64url(random_bytes<12>()); }

std::string account_id_of_bytes(ByteView bytes) { return b64url(ByteView(sha256(bytes)).first(16)); }

// A colon isn't allowed, so a prefixed id such as "g:abc" is never plain.
bool is_plain_id(std::string_view id) {
    return !id.empty() && id.size() <= 64 && consists_of(id, plain_characters);
}

std::string direct_conversation_id(std::string_view account_a, std::string_view account_b) {
    // Sorting gives both sides the same id: ("b", "a") and ("a", "b") both become "d:a:b". The two
    // names refer to the parameters, which live long enough.
    const auto [first, second] = std::minmax(account_a, account_b);
    std::string id = "d:";
    return id.append(first).append(":").append(second);
}

// Anything without the other two prefixes counts as direct, even an empty text, so this doesn't
// validate an id.
ChatKind conversation_kind(std::string_view conversation_id) {
    if (conversation_id.starts_with("s:"))
        return ChatKind::Secret;
    if (conversation_id.starts_with("g:"))
        return ChatKind::Group;
    return ChatKind::Direct;
}

bool sticker_set_id_ok(std::string_view id) {
    if (id.starts_with("tg:")) {
        const auto name = id.substr(3);
        return name.size() >= 1 && name.size() <= 64 &&
               consists_of(name, "abcdefghijklmnopqrstuvwxyz0123456789_");
    }
    if (id.starts_with("x:")) {
        const auto name = id.substr(2);
        return name.size() >= 16 && name.size() <= 32 && consists_of(name, plain_characters);
    }
    return false;
}

} // namespace velmo
