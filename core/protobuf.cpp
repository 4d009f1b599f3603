#include "core/protobuf.h"

namespace velmo::protobuf {

std::optional<Reader::Value> Reader::next() {
    if (m_rest.empty() || m_failed)
        return std::nullopt;
    const auto key = number();
    if (!key || *key >> 3 == 0 || *key > UINT32_MAX)
        return fail();
    Value value{static_cast<int>(*key >> 3), static_cast<Type>(*key & 7)};
    const auto fixed = [&](std::size_t size) {
        const auto bytes = read(size);
        for (std::size_t i = 0; bytes && i < size; ++i)
            value.bits |= std::uint64_t{(*bytes)[i]} << (8 * i);
        return bytes.has_value();
    };
    switch (value.type) {
    case Type::Number:
        if (const auto bits = number()) {
            value.bits = *bits;
            return value;
        }
        return fail();
    case Type::Bytes:
        if (const auto size = number())
            if (const auto bytes = read(*size)) {
                value.bytes = *bytes;
                return value;
            }
        return fail();
    case Type::Fixed64:
        return fixed(8) ? value : fail();
    case Type::Fixed32:
        return fixed(4) ? value : fail();
    }
    return fail();
}

/// Seven bits per byte, lowest first. The highest bit says that more bytes follow.
std::optional<std::uint64_t> Reader::number() {
    std::uint64_t result = 0;
    for (int shift = 0; shift < 64 && !m_rest.empty(); shift += 7) {
        const auto byte = m_rest.front();
        m_rest = m_rest.subspan(1);
        result |= std::uint64_t{byte & 0x7FU} << shift;
        if (byte < 0x80)
            return result;
    }
    return std::nullopt;
}

std::optional<ByteView> Reader::read(std::uint64_t size) {
    if (size > m_rest.size())
        return std::nullopt;
    const auto bytes = m_rest.first(size);
    m_rest = m_rest.subspan(size);
    return bytes;
}

std::optional<Reader::Value> Reader::fail() {
    m_failed = true;
    return std::nullopt;
}

void put_number(std::string& out, std::uint64_t number) {
    for (; number >= 0x80; number >>= 7)
        out += static_cast<char>(number | 0x80);
    out += static_cast<char>(number);
}

namespace detail {

void put_bytes(std::string& out, int field, std::string_view bytes) {
    put_number(out, static_cast<std::uint64_t>(field) << 3 | 2);
    put_number(out, bytes.size());
    out += bytes;
}

void put_float(std::string& out, int field, float value) {
    put_number(out, static_cast<std::uint64_t>(field) << 3 | 5);
    const auto bits = std::bit_cast<std::uint32_t>(value);
    for (int shift = 0; shift < 32; shift += 8)
        out += static_cast<char>(bits >> shift);
}

} // namespace detail
} // namespace velmo::protobuf
