#include "messenger/transfers/server_copy.h"

#include "core/aead.h"
#include "store/blocks.h"

#include <algorithm>

namespace velmo::server_copy {
namespace {

ByteArray<12> nonce_of(std::uint32_t index) {
    ByteArray<12> nonce{};
    for (int byte = 0; byte < 4; ++byte)
        nonce[11 - byte] = static_cast<std::uint8_t>(index >> (8 * byte));
    return nonce;
}

bool is_allowed(char character) {
    return (character >= '0' && character <= '9') || (character >= 'A' && character <= 'Z') ||
           (character >= 'a' && character <= 'z') || character == '-' || character == '_';
}

} // namespace

std::optional<std::string> path_of(std::string_view blob) {
    if (blob.empty() || !std::ranges::all_of(blob, is_allowed))
        return std::nullopt;
    return "/blob/" + std::string(blob);
}

std::int64_t sealed_size(std::int64_t file_size, std::int64_t blocks) {
    return std::min(blocks * blocks::block_size, file_size) +
           blocks * static_cast<std::int64_t>(aead_tag_size);
}

std::int64_t sealed_size(std::int64_t file_size) {
    return sealed_size(file_size, blocks::count_for(file_size));
}

void seal(const Secret<32>& key, std::uint32_t index, ByteView block, Bytes& out) {
    aead_seal(Aead::Aes256Gcm, key, nonce_of(index), {}, block, out);
}

std::optional<Bytes> open(const Secret<32>& key, std::uint32_t index, ByteView sealed) {
    return aead_open(Aead::Aes256Gcm, key, nonce_of(index), {}, sealed);
}

} // namespace velmo::server_copy
