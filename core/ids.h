#pragma once
#include "core/bytes.h"
#include "core/kinds.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace velmo {

/// Milliseconds since 1970, UTC; 0 if the clock is set earlier than that.
std::int64_t now_ms();

std::string new_message_id(); ///< 16 characters
std::string new_file_id();    ///< 16 characters

/// The account id that belongs to a public signing key. Other byte values are given ids the same way.
std::string account_id_of_bytes(ByteView bytes);

/// Whether this can be the id of an account or a file: up to 64 letters, digits, "-" and "_".
bool is_plain_id(std::string_view id);

/// Conversation ids: "d:A:B" with the smaller account first, "g:GROUP", "s:CHAT".
std::string direct_conversation_id(std::string_view account_a, std::string_view account_b);
ChatKind conversation_kind(std::string_view conversation_id);

/// "tg:name" or "x:random"
bool sticker_set_id_ok(std::string_view id);

} // namespace velmo
