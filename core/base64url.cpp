/*
 * Converts between bytes and unpadded base64url text. Encoding turns three bytes into four
 * characters and sizes its result beforehand. Decoding looks characters up in a table built at
 * compile time, four at a time, and gives up at the first group with a foreign character. Both
 * directions handle a shorter last group apart.
 */
#include "core/base64url.h"

namespace velmo {

namespace {

constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// Lies above the values 0 to 63, so it survives when the values of several characters are combined
// with OR.
constexpr std::uint8_t foreign = 0x80;

/// The six bits that each character stands for, or `foreign` for characters outside the alphabet.
constexpr auto six_bits = [] {
    std::array<std::uint8_t, 256> table;
    table.fill(foreign);
    for (std::size_t i = 0; i < alphabet.size(); ++i)
        table[static_cast<std::uint8_t>(alphabet[i])] = static_cast<std::uint8_t>(i);
    return table;
}();

/// The bits of consecutive characters; negative if one of them is foreign.
template <std::size_t Count> std::int32_t bits_of(const char* text) {
    std::int32_t bits = 0;
    std::uint8_t seen = 0;
    for (std::size_t i = 0; i < Count; ++i) {
        const auto value = six_bits[static_cast<std::uint8_t>(text[i])];
        bits = bits << 6 | (value & 63);
        seen |= value;
    }
    // Four characters give at most 24 bits, so a valid result is never negative.
    return seen & foreign ? -1 : bits;
}

} // namespace

std::string b64url(ByteView bytes) {
    const auto rest = bytes.size() % 3;
    // One or two leftover bytes take one character more than their number: 16 bytes give 5 * 4 + 2
    // = 22 characters.
    std::string text(bytes.size() / 3 * 4 + (rest ? rest + 1 : 0), '\0');
    char* out = text.data();
    const std::uint8_t* in = bytes.data();
    for (const std::uint8_t* end = in + (bytes.size() - rest); in != end; in += 3) {
        *out++ = alphabet[in[0] >> 2];
        *out++ = alphabet[(in[0] & 3) << 4 | in[1] >> 4];
        *out++ = alphabet[(in[1] & 15) << 2 | in[2] >> 6];
        *out++ = alphabet[in[2] & 63];
    }
    if (rest > 0) {
        // With one byte left, in[1] would lie past the end.
        const std::uint8_t second = rest == 2 ? in[1] : 0;
        *out++ = alphabet[in[0] >> 2];
        *out++ = alphabet[(in[0] & 3) << 4 | second >> 4];
        if (rest == 2)
            *out++ = alphabet[(second & 15) << 2];
    }
    return text;
}

std::optional<Bytes> b64url_decode(std::string_view text) {
    const auto rest = text.size() % 4;
    // A single leftover character carries six bits, too few for a byte.
    if (rest == 1)
        return std::nullopt;
    Bytes bytes(text.size() / 4 * 3 + (rest ? rest - 1 : 0));
    std::uint8_t* out = bytes.data();
    const char* in = text.data();
    for (const char* end = in + (text.size() - rest); in != end; in += 4) {
        const auto bits = bits_of<4>(in);
        if (bits < 0)
            return std::nullopt;
        *out++ = static_cast<std::uint8_t>(bits >> 16);
        *out++ = static_cast<std::uint8_t>(bits >> 8);
        *out++ = static_cast<std::uint8_t>(bits);
    }
    // The unused bits of the last character must be zero, so that each value has exactly one text.
    if (rest == 2) {
        const auto bits = bits_of<2>(in);
        // The upper 8 of the 12 bits are the byte: "AQ" is 16 and gives 1, while "AR" is 17 and is
        // refused.
        if (bits < 0 || bits & 0xF)
            return std::nullopt;
        *out = static_cast<std::uint8_t>(bits >> 4);
    } else if (rest == 3) {
        const auto bits = bits_of<3>(in);
        // Here 18 bits carry two bytes and two unused bits.
        if (bits < 0 || bits & 0x3)
            return std::nullopt;
        *out++ = static_cast<std::uint8_t>(bits >> 10);
        *out = static_cast<std::uint8_t>(bits >> 2);
    }
    return bytes;
}

} // namespace velmo
