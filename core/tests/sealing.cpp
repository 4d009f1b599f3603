/*
 * Checks messages sealed by one identity for another. The key agreement underneath is first
 * compared with published values, then seal_message and open_message are used as a pair by the two
 * people of the fixture. A message opens only with the right recipient key and both right account
 * ids. The other tests fix which of the errors Malformed, Unopenable and WrongSender each kind of
 * bad input gives, and that no OpenSSL error is left behind.
 */
#include "core/sealing.h"

#include "core/aead.h"
#include "core/hpke.h"
#include "core/tests/hex.h"

#include <gtest/gtest.h>
#include <openssl/err.h>

#include <atomic>
#include <thread>

namespace velmo {

namespace {

Identity new_identity() { return Identity::from_keys(Secret<32>::random(), Secret<32>::random()); }

// The key agreement uses only the X25519 half, so the other secret may be random. The text has to
// hold exactly 32 bytes, because the result of from is used unchecked.
Identity identity_of(std::string_view x25519_secret) {
    return Identity::from_keys(Secret<32>::random(), *Secret<32>::from(hex(x25519_secret)));
}

} // namespace

// The published test vectors of RFC 9180, appendix A.2.3.
TEST(Hpke, EncryptsLikeTheStandard) {
    const auto sender = identity_of("2def0cb58ffcf83d1062dd085c8aceca7f4c0c3fd05912d847b61f3e54121f05");
    const auto recipient = identity_of("3ca22a6d1cda1bb9480949ec5329d3bf0b080ca4c45879c95eddb55c70b80b82");
    // Normally random. With a fixed value the encapsulated key and everything derived from it can
    // be compared with the standard.
    const auto randomness =
        Secret<32>::from(hex("938aa1e6174f8e6b75ad4d13dc46afff776b93e0cca6a12fc137f204d01acae1"));
    const auto purpose = hpke::purpose("Ode on a Grecian Urn");

    const auto sent = hpke::encapsulate(*randomness, sender, recipient.x25519_public(), purpose);
    ASSERT_TRUE(sent);
    EXPECT_TRUE(std::ranges::equal(sent->key,
                                   hex("f7674cc8cd7baa5872d1f33dbaffe3314239f6197ddf5ded1746760bfc847e0e")));
    EXPECT_TRUE(std::ranges::equal(sent->message_key.key.view(),
                                   hex("b071fd1136680600eb447a845a967d35e9db20749cdf9ce098bcc4deef4b1356")));
    EXPECT_TRUE(std::ranges::equal(sent->message_key.nonce.view(), hex("d20577dff16d7cea2c4bf780")));

    Bytes ciphertext;
    // This is the first message under the key, so the nonce is used just as it was derived.
    aead_seal(Aead::ChaCha20Poly1305, sent->message_key.key, sent->message_key.nonce.view(),
              bytes_of("Count-0"), bytes_of("Beauty is truth, truth beauty"), ciphertext);
    EXPECT_EQ(ciphertext, hex("ab1a13c9d4f01a87ec3440dbd756e2677bd2ecf9df0ce7ed73869b98e00c09be"
                              "111cb9fdf077347aeb88e61bdf"));

    // The recipient has only the encapsulated key, its own secret and the sender's public key, and
    // has to arrive at the same key and nonce.
    const auto received = hpke::decapsulate(sent->key, recipient, sender.x25519_public(), purpose);
    ASSERT_TRUE(received);
    EXPECT_EQ(received->key, sent->message_key.key);
    EXPECT_EQ(received->nonce, sent->message_key.nonce);
}

class Sealing : public testing::Test {
protected:
    Bytes seal(std::string_view text) {
        return seal_message(bytes_of(text), anna, bert.x25519_public(), bert.account()).value();
    }
    // Passes std::nullopt as the sender's key, so no particular one is expected; the sender's
    // account id is still checked.
    std::expected<Bytes, OpenError> open(ByteView sealed) {
        return open_message(sealed, bert, anna.account(), std::nullopt);
    }
    const Identity anna = new_identity();
    const Identity bert = new_identity();
};

TEST_F(Sealing, OpensForItsRecipient) {
    const auto sealed = seal("hello");
    EXPECT_EQ(sealed.size(), 5 + seal_overhead);
    EXPECT_EQ(sealed[0], 1);
    // The layout: byte 0 is 1, bytes 1 to 32 are the sender's public key, and the encrypted part
    // with what it needs begins at 33.
    EXPECT_TRUE(std::ranges::equal(ByteView(sealed).subspan(1, 32), anna.x25519_public()));
    EXPECT_EQ(text_of(open(sealed).value()), "hello");
    EXPECT_EQ(text_of(open_message(sealed, bert, anna.account(), anna.x25519_public()).value()), "hello");
    // Sealing the same text twice has to differ from byte 33 on. The bytes before are left out
    // because they are the same in both.
    EXPECT_FALSE(std::ranges::equal(ByteView(sealed).subspan(33), ByteView(seal("hello")).subspan(33)));
}

TEST_F(Sealing, ManyThreadsShareAnIdentity) {
    std::atomic<int> opened = 0;
    {
        // The threads are joined at the end of this block. Without it, opened could be read before
        // all 4 * 50 = 200 messages were tried.
        std::array<std::jthread, 4> threads;
        for (auto& thread : threads)
            thread = std::jthread([&] {
                for (int round = 0; round < 50; ++round)
                    opened += open(seal("hello")).has_value();
            });
    }
    EXPECT_EQ(opened, 200);
}

TEST_F(Sealing, OpensForNobodyElse) {
    const auto sealed = seal("hello");
    const auto unopenable = std::unexpected(OpenError::Unopenable);
    const auto carl = new_identity();
    // First the wrong recipient, then the wrong sender's account. Both give the same error, which
    // doesn't tell which of them was wrong.
    EXPECT_EQ(open_message(sealed, carl, anna.account(), std::nullopt), unopenable);
    EXPECT_EQ(open_message(sealed, bert, carl.account(), std::nullopt), unopenable);

    // The right key, but the id of another account.
    const auto misdirected = seal_message(bytes_of("hello"), anna, bert.x25519_public(), carl.account());
    // Bert's key fits, but the message was sealed for Carl's account id, and Bert opens it with
    // his own.
    EXPECT_EQ(open(misdirected.value()), unopenable);
}

TEST_F(Sealing, RefusesAMessageWithAnyByteChanged) {
    const auto sealed = seal("hello");
    for (std::size_t i = 0; i < sealed.size(); ++i) {
        auto altered = sealed;
        altered[i] ^= 1;
        // Only the first byte is judged by its value before decryption. A change anywhere else,
        // even in the sender's key, shows up only as a failure to open.
        EXPECT_EQ(open(altered), std::unexpected(i == 0 ? OpenError::Malformed : OpenError::Unopenable)) << i;
    }
    // OpenSSL keeps errors per thread, where the next TLS connection would trip over them.
    EXPECT_EQ(ERR_peek_error(), 0UL);
}

TEST_F(Sealing, TellsMalformedMessagesFromWrongSenders) {
    const auto sealed = seal("hello");
    const auto malformed = std::unexpected(OpenError::Malformed);
    EXPECT_EQ(open({}), malformed);
    EXPECT_EQ(open(ByteView(sealed).first(81)), malformed);
    // An empty text can be sealed, but the result is refused on opening as too short, unlike an
    // empty signal of a room.
    EXPECT_EQ(open(seal("")), malformed);

    const auto wrong_sender = std::unexpected(OpenError::WrongSender);
    const auto& key = anna.x25519_public();
    EXPECT_EQ(open_message(sealed, bert, anna.account(), bert.x25519_public()), wrong_sender);
    EXPECT_EQ(open_message(sealed, bert, anna.account(), ByteView(key).first(31)), wrong_sender);
    // An empty key is not the same as std::nullopt: it is an expectation that no sender meets, so
    // the message is refused instead of opened unchecked.
    EXPECT_EQ(open_message(sealed, bert, anna.account(), ByteView()), wrong_sender);

    auto without_sender = sealed;
    std::ranges::fill(std::span(without_sender).subspan(1, 32), 0);
    // No sender's key is expected here, so the message isn't stopped as WrongSender and has to
    // fail in the key agreement or decryption instead.
    EXPECT_EQ(open(without_sender), std::unexpected(OpenError::Unopenable));
    EXPECT_EQ(ERR_peek_error(), 0UL);
}

TEST_F(Sealing, RefusesInvalidRecipientKeys) {
    // One byte too few, one too many, all zeros, and nothing. The caller gets an error value for
    // each, not an exception.
    for (const auto& key : {Bytes(31, 9), Bytes(33, 9), Bytes(32, 0), Bytes()})
        EXPECT_EQ(seal_message(bytes_of("hello"), anna, key, bert.account()), std::unexpected(SealError{}));
}

} // namespace velmo
