#pragma once
#include "core/secret.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// The form in which a file waits on the server for people who are offline: its blocks one after the other,
/// each sealed for itself. Only the message that announces the file has the key.
namespace velmo::server_copy {

/// Names the token that opens a copy.
inline constexpr auto token_header = "x-velmo-token";

/// Where the copy with this id is; none for what can't be an id. It comes from outside.
std::optional<std::string> path_of(std::string_view blob);

/// How large the first blocks of a file of this size are once they are sealed.
std::int64_t sealed_size(std::int64_t file_size, std::int64_t blocks);
/// All of them.
std::int64_t sealed_size(std::int64_t file_size);

/// Appends a sealed block. The numbers of the blocks are their nonces: every copy needs a key of its own.
void seal(const Secret<32>& key, std::uint32_t index, ByteView block, Bytes& out);
std::optional<Bytes> open(const Secret<32>& key, std::uint32_t index, ByteView sealed);

} // namespace velmo::server_copy
