#include "server/media/stun.h"

#include "server/media/big_endian.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <algorithm>

namespace velmo::forwarding {

namespace {

constexpr std::size_t header_size = 20;
constexpr std::size_t signature_size = 20;
constexpr std::uint32_t magic = 0x2112A442;

enum Type : std::uint16_t { Request = 0x0001, Success = 0x0101 };
enum Attribute : std::uint16_t {
    Username = 0x0006,
    MessageIntegrity = 0x0008,
    XorMappedAddress = 0x0020,
    Fingerprint = 0x8028,
};

std::uint32_t crc32(ByteView bytes) {
    std::uint32_t crc = ~0U;
    for (auto byte : bytes) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320U : 0);
    }
    return ~crc;
}

/// Signs everything before the signature. The length in the header already includes it.
ByteArray<signature_size> sign(ByteView message, std::string_view password) {
    Bytes copy(message.begin(), message.end());
    write_u16(copy, 2, static_cast<std::uint16_t>(copy.size() + 4 + signature_size - header_size));
    ByteArray<signature_size> signature{};
    HMAC(EVP_sha1(), password.data(), static_cast<int>(password.size()), copy.data(), copy.size(),
         signature.data(), nullptr);
    return signature;
}

void append_attribute(Bytes& message, Attribute attribute, ByteView value) {
    append_u16(message, attribute);
    append_u16(message, static_cast<std::uint16_t>(value.size()));
    message.insert(message.end(), value.begin(), value.end());
}

/// An address in the masked form that routers don't rewrite.
Bytes masked(const boost::asio::ip::udp::endpoint& endpoint, ByteView packet) {
    const auto& address = endpoint.address();
    Bytes value = {0, static_cast<std::uint8_t>(address.is_v6() ? 2 : 1)};
    append_u16(value, static_cast<std::uint16_t>(endpoint.port() ^ (magic >> 16)));
    const auto mask = packet.subspan(4, 16); // the magic number and the id of the request
    const auto append = [&](const auto& bytes) {
        for (std::size_t i = 0; i < bytes.size(); ++i)
            value.push_back(bytes[i] ^ mask[i]);
    };
    if (address.is_v6())
        append(address.to_v6().to_bytes());
    else
        append(address.to_v4().to_bytes());
    return value;
}

} // namespace

std::optional<BindingRequest> BindingRequest::read(ByteView packet) {
    if (packet.size() < header_size || read_u16(packet, 0) != Request || read_u32(packet, 4) != magic)
        return std::nullopt;
    std::string_view username;
    for (auto at = header_size; at + 4 <= packet.size();) {
        const std::size_t size = read_u16(packet, at + 2);
        if (at + 4 + size > packet.size())
            return std::nullopt;
        const auto value = packet.subspan(at + 4, size);
        if (read_u16(packet, at) == Username)
            username = text_of(value);
        if (read_u16(packet, at) == MessageIntegrity && size == signature_size)
            return BindingRequest(packet, username.substr(0, username.find(':')), at);
        at += 4 + (size + 3) / 4 * 4;
    }
    return std::nullopt;
}

bool BindingRequest::is_signed_with(std::string_view password) const {
    const auto expected = sign(m_packet.first(m_signature_at), password);
    return CRYPTO_memcmp(expected.data(), m_packet.data() + m_signature_at + 4, expected.size()) == 0;
}

Bytes BindingRequest::answer(const boost::asio::ip::udp::endpoint& from, std::string_view password) const {
    Bytes message(m_packet.begin(), m_packet.begin() + header_size);
    write_u16(message, 0, Success);
    append_attribute(message, XorMappedAddress, masked(from, m_packet));
    append_attribute(message, MessageIntegrity, sign(message, password));
    write_u16(message, 2, static_cast<std::uint16_t>(message.size() + 8 - header_size));
    Bytes fingerprint;
    append_u32(fingerprint, crc32(message) ^ 0x5354554E);
    append_attribute(message, Fingerprint, fingerprint);
    return message;
}

} // namespace velmo::forwarding
