#include "server/media/srtp.h"

#include "core/verify.h"
#include "server/media/big_endian.h"
#include "server/media/rtp.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>

namespace velmo::forwarding {

namespace {

constexpr std::size_t master_key = 16;
constexpr std::size_t proof_size = 10;
constexpr std::size_t control_header = 8;
constexpr std::uint32_t is_encrypted = 0x80000000; ///< set together with the number of a control packet
/// A long call has many of them in sequence. Somebody who invents more only loses their own.
constexpr std::size_t most_sources = 256;

/// The purposes of the keys, by the numbers in RFC 3711.
enum Use : std::uint8_t { MediaCipher, MediaProof, MediaSalt, ControlCipher, ControlProof, ControlSalt };

using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;
using ProofContext = std::unique_ptr<EVP_MAC_CTX, decltype(&EVP_MAC_CTX_free)>;

CipherContext cipher_with(const std::uint8_t* key) {
    CipherContext context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    VERIFY(context && EVP_EncryptInit_ex(context.get(), EVP_aes_128_ctr(), nullptr, key, nullptr) == 1);
    return context;
}

/// Encrypts or decrypts, which is the same operation.
void run(EVP_CIPHER_CTX& cipher, const ByteArray<16>& start, std::span<std::uint8_t> bytes) {
    int size = 0;
    VERIFY(EVP_EncryptInit_ex(&cipher, nullptr, nullptr, nullptr, start.data()) == 1 &&
           EVP_EncryptUpdate(&cipher, bytes.data(), &size, bytes.data(), static_cast<int>(bytes.size())) ==
               1);
}

template <std::size_t N> Secret<N> derive(const Secret<30>& key, Use use) {
    ByteArray<16> start{};
    std::ranges::copy(key.view().subspan(master_key), start.begin());
    start[7] ^= use;
    Secret<N> derived;
    run(*cipher_with(key.data()), start, derived.writable());
    return derived;
}

ProofContext proof_with(const Secret<20>& key) {
    static auto* const algorithm = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    ProofContext context(EVP_MAC_CTX_new(algorithm), EVP_MAC_CTX_free);
    std::string hash = "SHA1";
    const std::array parameters = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, hash.data(), 0),
                                   OSSL_PARAM_construct_end()};
    VERIFY(context && EVP_MAC_init(context.get(), key.data(), key.size(), parameters.data()) == 1);
    return context;
}

} // namespace

/// The keys and methods that media packets and control packets have separately.
class Srtp::Cover {
public:
    Cover(const Secret<30>& key, Use first)
        : m_cipher(cipher_with(derive<16>(key, first).data())),
          m_proof(proof_with(derive<20>(key, static_cast<Use>(first + 1)))),
          m_salt(derive<14>(key, static_cast<Use>(first + 2))) {}

    void turn(std::uint32_t ssrc, std::uint64_t number, std::span<std::uint8_t> payload) {
        ByteArray<16> start{};
        write_u32(start, 4, ssrc);
        write_u32(start, 8, static_cast<std::uint32_t>(number >> 16));
        write_u16(start, 12, static_cast<std::uint16_t>(number));
        for (std::size_t i = 0; i < m_salt.size(); ++i)
            start[i] ^= m_salt.data()[i];
        run(*m_cipher, start, payload);
    }

    /// `more` is authenticated as well, but isn't part of the packet.
    ByteArray<proof_size> proof(ByteView packet, ByteView more = {}) {
        ByteArray<20> whole{};
        std::size_t size = 0;
        VERIFY(EVP_MAC_init(m_proof.get(), nullptr, 0, nullptr) == 1 &&
               EVP_MAC_update(m_proof.get(), packet.data(), packet.size()) == 1 &&
               EVP_MAC_update(m_proof.get(), more.data(), more.size()) == 1 &&
               EVP_MAC_final(m_proof.get(), whole.data(), &size, whole.size()) == 1);
        ByteArray<proof_size> proof;
        std::copy_n(whole.begin(), proof.size(), proof.begin());
        return proof;
    }

private:
    CipherContext m_cipher;
    ProofContext m_proof;
    Secret<14> m_salt;
};

namespace {

/// The upper part of a packet's number, which the packet itself doesn't contain.
ByteArray<4> rounds_of(std::uint64_t number) {
    ByteArray<4> rounds{};
    write_u32(rounds, 0, static_cast<std::uint32_t>(number >> 16));
    return rounds;
}

bool is_same(const ByteArray<proof_size>& proof, ByteView given) {
    return CRYPTO_memcmp(proof.data(), given.data(), proof.size()) == 0;
}

} // namespace

Srtp::Srtp(const Secret<30>& key)
    : m_media(std::make_unique<Cover>(key, MediaCipher)),
      m_control(std::make_unique<Cover>(key, ControlCipher)) {}
Srtp::~Srtp() = default;

std::optional<ByteView> Srtp::open(std::span<std::uint8_t> packet) {
    if (packet.size() < control_header + 4 + proof_size)
        return std::nullopt;
    return is_control(packet) ? open_control(packet) : open_media(packet);
}

std::optional<ByteView> Srtp::open_media(std::span<std::uint8_t> packet) {
    const auto content = packet.first(packet.size() - proof_size);
    const auto start = payload_start(content);
    if (!start)
        return std::nullopt;
    const auto ssrc = read_u32(content, 8);
    const auto& numbers = known(ssrc).media;
    const auto number = numbers.whole(read_u16(content, 2));
    if (!number || !numbers.is_new(*number) ||
        !is_same(m_media->proof(content, rounds_of(*number)), packet.last(proof_size)))
        return std::nullopt;
    use(ssrc).media.add(*number);
    m_media->turn(ssrc, *number, content.subspan(*start));
    return content;
}

std::optional<ByteView> Srtp::open_control(std::span<std::uint8_t> packet) {
    const auto covered = packet.first(packet.size() - proof_size);
    const auto content = covered.first(covered.size() - 4);
    const auto number = read_u32(covered, content.size());
    const auto ssrc = read_u32(content, 4);
    if (!(number & is_encrypted) || !known(ssrc).control.is_new(number & ~is_encrypted) ||
        !is_same(m_control->proof(covered), packet.last(proof_size)))
        return std::nullopt;
    use(ssrc).control.add(number & ~is_encrypted);
    m_control->turn(ssrc, number & ~is_encrypted, content.subspan(control_header));
    return content;
}

std::optional<ByteView> Srtp::close(std::span<std::uint8_t> packet_and_room) {
    auto packet = packet_and_room.first(packet_and_room.size() - room);
    ByteArray<proof_size> proof;
    if (is_control(packet)) {
        if (packet.size() < control_header)
            return std::nullopt;
        const auto number = ++m_control_packets & ~is_encrypted;
        m_control->turn(read_u32(packet, 4), number, packet.subspan(control_header));
        write_u32(packet_and_room, packet.size(), number | is_encrypted);
        packet = packet_and_room.first(packet.size() + 4);
        proof = m_control->proof(packet);
    } else {
        const auto start = payload_start(packet);
        if (!start)
            return std::nullopt;
        const auto ssrc = read_u32(packet, 8);
        auto& numbers = use(ssrc).media;
        const auto number = numbers.whole(read_u16(packet, 2));
        if (!number)
            return std::nullopt;
        numbers.add(*number);
        m_media->turn(ssrc, *number, packet.subspan(*start));
        proof = m_media->proof(packet, rounds_of(*number));
    }
    std::ranges::copy(proof, packet_and_room.begin() + static_cast<std::ptrdiff_t>(packet.size()));
    return packet_and_room.first(packet.size() + proof.size());
}

/// A source is only remembered once one of its packets has been authenticated.
const Srtp::Source& Srtp::known(std::uint32_t ssrc) const {
    static const Source nobody;
    const auto source = m_sources.find(ssrc);
    return source == m_sources.end() ? nobody : source->second;
}

Srtp::Source& Srtp::use(std::uint32_t ssrc) {
    const auto last_used = [](const auto& source) { return source.second.last_used; };
    if (m_sources.size() == most_sources && !m_sources.contains(ssrc))
        m_sources.erase(std::ranges::min_element(m_sources, {}, last_used));
    auto& source = m_sources[ssrc];
    source.last_used = ++m_packets;
    return source;
}

std::optional<std::uint64_t> Srtp::Numbers::whole(std::uint16_t end) const {
    if (m_next == 0)
        return end;
    const auto highest = static_cast<std::int64_t>(m_next - 1);
    const auto number = highest + static_cast<std::int16_t>(end - static_cast<std::uint16_t>(highest));
    return number < 0 ? std::nullopt : std::optional(static_cast<std::uint64_t>(number));
}

bool Srtp::Numbers::is_new(std::uint64_t number) const {
    return number >= m_next || (m_next - number <= remembered && !m_came[number % remembered]);
}

void Srtp::Numbers::add(std::uint64_t number) {
    if (number >= m_next) {
        const auto passed = std::min<std::uint64_t>(number + 1 - m_next, remembered);
        for (std::uint64_t i = 0; i < passed; ++i)
            m_came.reset((number - i) % remembered);
        m_next = number + 1;
    }
    m_came.set(number % remembered);
}

} // namespace velmo::forwarding
