#pragma once
#include "core/bytes.h"

#include <algorithm>
#include <optional>

namespace velmo {

/// Overwrites memory in a way that the optimiser can't remove.
void wipe(std::span<std::uint8_t> memory) noexcept;

/// Fills memory from the system's secure random source. Ends the program if that source fails.
void fill_random(std::span<std::uint8_t> memory);

template <std::size_t N> ByteArray<N> random_bytes() {
    ByteArray<N> bytes;
    fill_random(bytes);
    return bytes;
}

/// A secret of N bytes that is wiped when destroyed. Each copy wipes itself.
template <std::size_t N> class Secret {
public:
    Secret() = default; ///< all zero
    explicit Secret(std::span<const std::uint8_t, N> bytes) { std::ranges::copy(bytes, m_bytes.begin()); }
    Secret(const Secret&) = default;
    Secret& operator=(const Secret&) = default;
    ~Secret() { wipe(m_bytes); }

    static Secret random() {
        Secret secret;
        fill_random(secret.m_bytes);
        return secret;
    }
    /// Returns nothing unless there are exactly N bytes.
    static std::optional<Secret> from(ByteView bytes) {
        if (bytes.size() != N)
            return std::nullopt;
        return Secret(bytes.first<N>());
    }

    std::span<const std::uint8_t, N> view() const { return m_bytes; }
    std::span<std::uint8_t, N> writable() { return m_bytes; }
    const std::uint8_t* data() const { return m_bytes.data(); }
    std::uint8_t* data() { return m_bytes.data(); }
    static constexpr std::size_t size() { return N; }

    /// Takes constant time.
    friend bool operator==(const Secret& a, const Secret& b) {
        std::uint8_t different = 0;
        for (std::size_t i = 0; i < N; ++i)
            different |= a.m_bytes[i] ^ b.m_bytes[i];
        return different == 0;
    }

private:
    ByteArray<N> m_bytes{};
};

} // namespace velmo
