#pragma once
#include "core/bytes.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <string>

namespace velmo::net {

enum class FetchError : std::uint8_t {
    Unreachable, ///< or no address of a website
    Silent,      ///< it took too long
    BrokeOff,    ///< the document isn't whole, or larger than allowed
};

struct Fetched {
    unsigned status = 0;
    Bytes body{};
};

/// Asks a website for a small document, by its http or https address. Blocks, for that long at most.
std::expected<Fetched, FetchError> fetch(const std::string& address, std::size_t largest,
                                         std::chrono::milliseconds patience);

} // namespace velmo::net
