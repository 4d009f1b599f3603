#include "core/sealing.h"

#include "core/aead.h"
#include "core/hpke.h"
#include "core/labels.h"

namespace velmo {

namespace {

// The layout of a sealed message: version, the sender's key, the encapsulated key, ciphertext and tag.
constexpr std::uint8_t version = 1;
constexpr std::size_t sender_key_at = 1;
constexpr std::size_t encapsulated_key_at = 33;
constexpr std::size_t ciphertext_at = 65;
static_assert(seal_overhead == ciphertext_at + aead_tag_size);

const hpke::Purpose& purpose() {
    static const auto purpose = hpke::purpose(labels::message);
    return purpose;
}

std::optional<PublicKey> public_key_of(ByteView bytes) {
    PublicKey key;
    if (bytes.size() != key.size())
        return std::nullopt;
    std::ranges::copy(bytes, key.begin());
    return key;
}

} // namespace

std::expected<Bytes, SealError> seal_message(ByteView plaintext, const Identity& sender,
                                             ByteView recipient_key, std::string_view recipient_account) {
    const auto recipient = public_key_of(recipient_key);
    if (!recipient || plaintext.size() > aead_max_plaintext)
        return std::unexpected(SealError{});
    const auto encapsulation = hpke::encapsulate(Secret<32>::random(), sender, *recipient, purpose());
    if (!encapsulation)
        return std::unexpected(SealError{});

    Bytes sealed;
    sealed.reserve(plaintext.size() + seal_overhead);
    sealed.push_back(version);
    sealed.insert(sealed.end(), sender.x25519_public().begin(), sender.x25519_public().end());
    sealed.insert(sealed.end(), encapsulation->key.begin(), encapsulation->key.end());
    const auto& [key, nonce] = encapsulation->message_key;
    aead_seal(Aead::ChaCha20Poly1305, key, nonce.view(),
              bytes_of(message_aad(sender.account(), recipient_account)), plaintext, sealed);
    return sealed;
}

std::expected<Bytes, OpenError> open_message(ByteView sealed, const Identity& recipient,
                                             std::string_view sender_account,
                                             std::optional<ByteView> expected_sender_key) {
    if (sealed.size() <= seal_overhead || sealed.front() != version)
        return std::unexpected(OpenError::Malformed);
    const auto sender = *public_key_of(sealed.subspan(sender_key_at, 32));
    const auto encapsulated = *public_key_of(sealed.subspan(encapsulated_key_at, 32));
    if (expected_sender_key && !std::ranges::equal(*expected_sender_key, sender))
        return std::unexpected(OpenError::WrongSender);

    const auto message_key = hpke::decapsulate(encapsulated, recipient, sender, purpose());
    if (!message_key)
        return std::unexpected(OpenError::Unopenable);
    auto plaintext =
        aead_open(Aead::ChaCha20Poly1305, message_key->key, message_key->nonce.view(),
                  bytes_of(message_aad(sender_account, recipient.account())), sealed.subspan(ciphertext_at));
    if (!plaintext)
        return std::unexpected(OpenError::Unopenable);
    return *std::move(plaintext);
}

std::optional<PublicKey> claimed_sender_key(ByteView sealed) {
    if (sealed.size() <= seal_overhead)
        return std::nullopt;
    return public_key_of(sealed.subspan(sender_key_at, 32));
}

std::string message_aad(std::string_view sender_account, std::string_view recipient_account) {
    std::string data(labels::message);
    return data.append("|").append(sender_account).append("|").append(recipient_account);
}

} // namespace velmo
