#pragma once
#include "core/secret.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// The format in which a file waits on the server for people who are offline: its blocks in order, each
/// sealed separately. Only the message that announces the file contains the key.
namespace velmo::server_copy {

/// The header with the token that gives access to a copy.
inline constexpr auto token_header = "x-velmo-token";

/// The path of the copy with this id; nothing if the id, which comes from outside, is invalid.
std::optional<std::string> path_of(std::string_view blob);

/// The size of the first blocks of a file of this size once they are sealed.
std::int64_t sealed_size(std::int64_t file_size, std::int64_t blocks);
/// The size of all sealed blocks.
std::int64_t sealed_size(std::int64_t file_size);

/// Appends a sealed block. The block numbers serve as nonces, so every copy needs a key of its own.
void seal(const Secret<32>& key, std::uint32_t index, ByteView block, Bytes& out);
std::optional<Bytes> open(const Secret<32>& key, std::uint32_t index, ByteView sealed);

} // namespace velmo::server_copy
