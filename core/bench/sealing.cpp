/*
 * Times sealing, opening, signing and checking a signature between two fixed identities, and
 * beside each the bare OpenSSL calls. The bare variants create their keys and contexts before the
 * loop and reuse them, so the difference to the full functions shows what those spend on
 * everything else. BareAgreement and BareCipher hold such prepared state, and their run() does one
 * operation.
 */
#include "core/sealing.h"

#include "core/evp_key.h"
#include "core/verify.h"

#include <benchmark/benchmark.h>

/// How many messages one thread seals, opens and signs per second, each compared with OpenSSL doing only the
/// same cryptography, with everything prepared beforehand.
namespace velmo {

namespace {

constexpr std::size_t message_size = 2048;

Identity new_identity() { return Identity::from_keys(Secret<32>::random(), Secret<32>::random()); }

const Identity& anna() {
    // Made on the first call and kept, so the keys are random but stay the same for all benchmarks
    // of a run.
    static const auto identity = new_identity();
    return identity;
}
const Identity& bert() {
    static const auto identity = new_identity();
    return identity;
}

void report(benchmark::State& state) { state.SetItemsProcessed(state.iterations()); }

void seal(benchmark::State& state) {
    const Bytes message(message_size);
    for (auto _ : state)
        benchmark::DoNotOptimize(seal_message(message, anna(), bert().x25519_public(), bert().account()));
    report(state);
}

void open(benchmark::State& state) {
    const auto sealed =
        seal_message(Bytes(message_size), anna(), bert().x25519_public(), bert().account()).value();
    // Opening takes the sender's account before the key, the other way round than sealing takes
    // the recipient's. VERIFY makes sure that the successful path is what is timed.
    for (auto _ : state)
        VERIFY(open_message(sealed, bert(), anna().account(), anna().x25519_public()));
    report(state);
}

void sign(benchmark::State& state) {
    const Bytes message(message_size);
    for (auto _ : state)
        benchmark::DoNotOptimize(anna().sign(message));
    report(state);
}

void check_signature(benchmark::State& state) {
    const Bytes message(message_size);
    const auto signature = anna().sign(message);
    for (auto _ : state)
        VERIFY(verify_signature(anna().public_key(), message, signature));
    report(state);
}

/// One X25519 key agreement, set up so that it can be repeated.
class BareAgreement {
public:
    BareAgreement() {
        VERIFY(EVP_PKEY_derive_init(m_context.get()) == 1);
        VERIFY(EVP_PKEY_derive_set_peer(m_context.get(), m_other.get()) == 1);
    }
    void run() {
        // OpenSSL reads the buffer's size from this variable and writes the secret's length back,
        // so it is set anew for each run.
        std::size_t length = m_shared.size();
        VERIFY(EVP_PKEY_derive(m_context.get(), m_shared.data(), &length) == 1);
    }

private:
    EvpKey m_own = evp_key(KeyUse::Agree, anna().x25519_secret());
    EvpKey m_other = public_evp_key(KeyUse::Agree, bert().x25519_public());
    // Initialised from m_own, so it must stay declared after it: members are initialised in the
    // order of their declaration.
    std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> m_context{
        EVP_PKEY_CTX_new_from_pkey(nullptr, m_own.get(), nullptr), EVP_PKEY_CTX_free};
    ByteArray<32> m_shared{};
};

/// ChaCha20-Poly1305 over one message.
class BareCipher {
public:
    // Choosing the cipher is the costly part and happens once; the members are already initialised
    // when this body runs.
    BareCipher() { start(EVP_chacha20_poly1305()); }
    void run() {
        int length = 0;
        // A null cipher keeps the one chosen in the constructor and just sets key and nonce again,
        // which starts a new message.
        start(nullptr);
        // Encrypts in place, so each run takes the output of the previous one as its input. The
        // time doesn't depend on the content.
        VERIFY(EVP_EncryptUpdate(m_context.get(), m_message.data(), &length, m_message.data(),
                                 message_size) == 1);
        // Completes the authentication tag. A stream cipher has no bytes left to write here, so
        // the message stays as it is.
        VERIFY(EVP_EncryptFinal_ex(m_context.get(), m_message.data(), &length) == 1);
    }

private:
    void start(const EVP_CIPHER* cipher) {
        // The key's memory also serves as the nonce, of which this cipher reads the first 12
        // bytes.
        VERIFY(EVP_EncryptInit_ex2(m_context.get(), cipher, m_key.data(), m_key.data(), nullptr) == 1);
    }

    ByteArray<32> m_key = random_bytes<32>();
    Bytes m_message = Bytes(message_size);
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> m_context{EVP_CIPHER_CTX_new(),
                                                                              EVP_CIPHER_CTX_free};
};

// The cryptography of sealing one message: one new key pair, two key agreements and one
// encryption.
void bare_seal(benchmark::State& state) {
    BareAgreement agreement;
    BareCipher cipher;
    const auto secret = Secret<32>::random();
    for (auto _ : state) {
        benchmark::DoNotOptimize(evp_key(KeyUse::Agree, secret)); // the public half of a one-time key
        agreement.run();
        agreement.run();
        cipher.run();
    }
    report(state);
}

// Like bare_seal, but without a new key pair, since opening makes none. Encrypting stands in for
// decrypting: the cipher does the same work in both directions.
void bare_open(benchmark::State& state) {
    BareAgreement agreement;
    BareCipher cipher;
    for (auto _ : state) {
        agreement.run();
        agreement.run();
        cipher.run();
    }
    report(state);
}

using DigestContext = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

void bare_sign(benchmark::State& state) {
    const Bytes message(message_size);
    const auto key = evp_key(KeyUse::Sign, anna().seed());
    const DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // The digest stays null because Ed25519 does its own hashing; OpenSSL refuses one here.
    VERIFY(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    Signature signature;
    // Holds the buffer's size going in and the signature's length coming out, both 64, so it needs
    // no reset between runs.
    std::size_t length = signature.size();
    for (auto _ : state)
        VERIFY(EVP_DigestSign(context.get(), signature.data(), &length, message.data(), message.size()) == 1);
    report(state);
}

void bare_check_signature(benchmark::State& state) {
    const Bytes message(message_size);
    const auto signature = anna().sign(message);
    const auto key = public_evp_key(KeyUse::Sign, anna().public_key());
    const DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    VERIFY(EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    for (auto _ : state)
        VERIFY(EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                                message.size()) == 1);
    report(state);
}

} // namespace

// Benchmarks run in the order of their registration, so each bare variant must directly follow the
// function it is compared with.
BENCHMARK(seal)->Name("seal a message of 2 KB");
BENCHMARK(bare_seal)->Name("  OpenSSL alone");
BENCHMARK(open)->Name("open it");
BENCHMARK(bare_open)->Name("  OpenSSL alone");
BENCHMARK(sign)->Name("sign 2 KB");
BENCHMARK(bare_sign)->Name("  OpenSSL alone");
BENCHMARK(check_signature)->Name("check the signature");
BENCHMARK(bare_check_signature)->Name("  OpenSSL alone");

} // namespace velmo
