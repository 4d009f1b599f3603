#pragma once
#include "core/secret.h"

#include <string_view>

namespace velmo {

/// Whether the text is six ASCII digits.
bool is_pin(std::string_view text);

/// The cost of one guess, in rounds of HMAC-SHA256.
inline constexpr unsigned pin_rounds = 200'000;

using PinSalt = ByteArray<16>;

/// PBKDF2 (RFC 8018) with HMAC-SHA256. Deliberately takes a good part of a second, so never call it on the
/// window's thread.
Secret<32> stretch_pin(std::string_view pin, const PinSalt& salt, unsigned rounds = pin_rounds);

/// A PIN can open either account, and has a separate key for each, so that a wrap doesn't reveal which
/// account's PIN made it.
struct PinKeys {
    Secret<32> main;
    Secret<32> secret_account;

    PinKeys(const Secret<32>& stretched_pin, const Secret<32>& device_secret);
};

} // namespace velmo
