#pragma once
#include "core/identity.h"

#include <expected>
#include <optional>
#include <string_view>

/// Encrypts messages from one account to another: HPKE (RFC 9180) in authenticated mode, with a new context
/// for each message.
namespace velmo {

struct SealError {
    bool operator==(const SealError&) const = default;
};

enum class OpenError {
    Malformed,   ///< not a sealed message
    WrongSender, ///< sealed by a different key than expected
    Unopenable,  ///< not sealed for us by this sender, or altered
};

/// Sealing adds this many bytes.
inline constexpr std::size_t seal_overhead = 81;

std::expected<Bytes, SealError> seal_message(ByteView plaintext, const Identity& sender,
                                             ByteView recipient_key, std::string_view recipient_account);

/// `expected_sender_key`: the key that we know for that account, if any.
std::expected<Bytes, OpenError> open_message(ByteView sealed, const Identity& recipient,
                                             std::string_view sender_account,
                                             std::optional<ByteView> expected_sender_key);

/// The key that a sealed message claims to come from. It is proven only once the message opens.
std::optional<PublicKey> claimed_sender_key(ByteView sealed);

std::string message_aad(std::string_view sender_account, std::string_view recipient_account);

} // namespace velmo
