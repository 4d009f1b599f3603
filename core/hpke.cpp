/*
 * Derives the key and nonce that seal one message from a known sender to one recipient. The sender
 * makes a short-lived key pair from randomness and the recipient gets its public half. Each side
 * then computes the same two X25519 agreements and feeds them to message_key(), which yields equal
 * results only for equal inputs in equal order. The HKDF steps all run through the two labelled
 * wrappers, so each result is tied to its suite and label.
 */
#include "core/hpke.h"

#include "core/evp_key.h"
#include "core/hash.h"

namespace velmo::hpke {

namespace {

// The algorithms' numbers in the RFC's registries: 0x20 for the key encapsulation, 1 for HKDF-SHA256, 3 for
// ChaCha20-Poly1305.
constexpr std::string_view encapsulation_suite("KEM\0\x20", 5);
// The explicit length is needed because the text contains zero bytes, at which a view made from
// the literal alone would end. Four letters and three two-byte numbers make 10.
constexpr std::string_view schedule_suite("HPKE\0\x20\0\x01\0\x03", 10);
constexpr std::string_view version = "HPKE-v1";
constexpr std::uint8_t authenticated_mode = 2;

Secret<32> labeled_extract(std::string_view suite, ByteView salt, std::string_view label,
                           ByteView key_material) {
    return hkdf_extract(salt, {bytes_of(version), bytes_of(suite), bytes_of(label), key_material});
}

/// Expands a key to Size bytes; the size itself goes into the derivation.
template <std::uint8_t Size>
Secret<Size> labeled_expand(std::string_view suite, const Secret<32>& key, std::string_view label,
                            ByteView context) {
    // The size as two bytes, high byte first: 12 becomes 0, 12. The expansion gives 32 bytes, so
    // Size can't be larger than that.
    static constexpr ByteArray<2> size{0, Size};
    const auto block = hkdf_expand(key, {size, bytes_of(version), bytes_of(suite), bytes_of(label), context});
    return Secret<Size>(block.view().template first<Size>());
}

// The result depends on nothing but the randomness. Repeating it would repeat the key pair, and
// with the same parties and purpose also the message key and nonce.
Secret<32> ephemeral_secret(const Secret<32>& randomness) {
    const auto key = labeled_extract(encapsulation_suite, {}, "dkp_prk", randomness.view());
    return labeled_expand<32>(encapsulation_suite, key, "sk", {});
}

MessageKey message_key(const Secret<32>& first_agreement, const Secret<32>& second_agreement,
                       const PublicKey& encapsulated, const PublicKey& recipient, const PublicKey& sender,
                       const Purpose& purpose) {
    // The order is fixed: the agreement with the short-lived key first, then the one with the
    // sender's own key.
    Secret<64> agreements;
    std::ranges::copy(first_agreement.view(), agreements.data());
    std::ranges::copy(second_agreement.view(), agreements.data() + 32);
    // Including the three public keys ties the result to exactly these parties.
    ByteArray<96> keys;
    std::ranges::copy(encapsulated, keys.data());
    std::ranges::copy(recipient, keys.data() + 32);
    std::ranges::copy(sender, keys.data() + 64);
    const auto extracted = labeled_extract(encapsulation_suite, {}, "eae_prk", agreements.view());
    const auto shared = labeled_expand<32>(encapsulation_suite, extracted, "shared_secret", keys);

    // The shared secret goes in as the salt; the key material is empty because there is no
    // pre-shared key.
    const auto secret = labeled_extract(schedule_suite, shared.view(), "secret", {});
    return {labeled_expand<32>(schedule_suite, secret, "key", purpose),
            labeled_expand<12>(schedule_suite, secret, "base_nonce", purpose)};
}

} // namespace

// Fills 1 + 32 + 32 = 65 bytes: the mode, the hash of an empty key id and the hash of the info.
// The result can be reused for many messages.
Purpose purpose(std::string_view info) {
    const auto no_shared_key = labeled_extract(schedule_suite, {}, "psk_id_hash", {});
    const auto hashed_info = labeled_extract(schedule_suite, {}, "info_hash", bytes_of(info));
    Purpose purpose{authenticated_mode};
    std::ranges::copy(no_shared_key.view(), purpose.data() + 1);
    std::ranges::copy(hashed_info.view(), purpose.data() + 33);
    return purpose;
}

std::optional<Encapsulation> encapsulate(const Secret<32>& randomness, const Identity& sender,
                                         const PublicKey& recipient, const Purpose& purpose) {
    const AgreementKey ephemeral(evp_key(KeyUse::Agree, ephemeral_secret(randomness)));
    const auto first = ephemeral.agree(recipient);
    const auto second = sender.agree(recipient);
    if (!first || !second)
        return std::nullopt;
    const auto& encapsulated = ephemeral.public_key();
    return Encapsulation{
        encapsulated, message_key(*first, *second, encapsulated, recipient, sender.x25519_public(), purpose)};
}

std::optional<MessageKey> decapsulate(const PublicKey& encapsulated, const Identity& recipient,
                                      const PublicKey& sender, const Purpose& purpose) {
    // These equal the two secrets in encapsulate(), computed from the other side. A valid key of
    // the wrong sender isn't noticed here; it just leads to a different message key.
    const auto first = recipient.agree(encapsulated);
    const auto second = recipient.agree(sender);
    if (!first || !second)
        return std::nullopt;
    return message_key(*first, *second, encapsulated, recipient.x25519_public(), sender, purpose);
}

} // namespace velmo::hpke
