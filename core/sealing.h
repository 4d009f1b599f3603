#pragma once
#include "core/identity.h"

#include <expected>
#include <optional>
#include <string_view>

/// Messages from one account to another: HPKE (RFC 9180) in authenticated mode, one message per seal.
namespace velmo {

struct SealError {
    bool operator==(const SealError&) const = default;
};

enum class OpenError {
    Malformed,   ///< not a sealed message
    WrongSender, ///< sealed by another key than the expected one
    Unopenable,  ///< not sealed for us under this sender, or altered
};

/// A sealed message is this much longer than its plaintext.
inline constexpr std::size_t seal_overhead = 81;

std::expected<Bytes, SealError> seal_message(ByteView plaintext, const Identity& sender,
                                             ByteView recipient_key, std::string_view recipient_account);

/// expected_sender_key: the key we hold for that account, when we hold one.
std::expected<Bytes, OpenError> open_message(ByteView sealed, const Identity& recipient,
                                             std::string_view sender_account,
                                             std::optional<ByteView> expected_sender_key);

/// The key that a sealed message claims to come from. Opened, it does.
std::optional<PublicKey> claimed_sender_key(ByteView sealed);

std::string message_aad(std::string_view sender_account, std::string_view recipient_account);

} // namespace velmo
