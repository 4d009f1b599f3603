/*
 * Translates requests and refusals to and from JSON, and blocks to and from binary pieces. A piece
 * begins with the block's index in four bytes, its own number in two and the number of pieces in
 * two, all big-endian. Sending and reassembling share count_pieces() and part(), so both cut a
 * block at the same places.
 */
#include "rtc/transfer_messages.h"

#include <algorithm>
#include <bit>

namespace velmo::rtc {
namespace {

constexpr std::size_t header_size = 8;

/// An empty block is sent as one empty piece.
std::size_t count_pieces(std::size_t size) {
    // Rounds up: 20,000 bytes need two pieces.
    return std::max<std::size_t>(1, (size + piece_size - 1) / piece_size);
}

/// The part of a block in one piece.
template <class Content> auto part(Content&& content, std::size_t piece) {
    // The piece must be below count_pieces(), or the subtraction below would wrap around. Of
    // 20,000 bytes, piece 1 starts at 16,384 and has 3,616.
    const auto start = piece * piece_size;
    return std::span(content).subspan(start, std::min(piece_size, content.size() - start));
}

void append_big_endian(Bytes& out, std::size_t number, int bytes) {
    while (bytes-- > 0)
        out.push_back(static_cast<std::uint8_t>(number >> (8 * bytes)));
}

std::uint32_t big_endian(ByteView bytes) {
    std::uint32_t number = 0;
    for (auto byte : bytes)
        number = number << 8 | byte;
    return number;
}

} // namespace

TransferText read_transfer_text(std::string_view text) {
    const auto message = json::parse_object(text);
    if (!message)
        return {};
    const auto type = message->text("t");
    // A missing index becomes -1, which serve_blocks() answers with a refusal.
    if (type == "get")
        return BlockWanted{std::string(message->text("file").value_or("")),
                           message->integer("idx").value_or(-1)};
    if (type == "err")
        return BlockMissing{};
    return {};
}

std::string ask_for_block(std::string_view file, std::uint32_t index) {
    return json::write({{"t", "get"}, {"file", file}, {"idx", std::uint64_t(index)}});
}

std::string refuse_block(std::int64_t index) { return json::write({{"t", "err"}, {"idx", index}}); }

std::vector<Bytes> block_pieces(std::uint32_t index, ByteView content) {
    std::vector<Bytes> pieces(count_pieces(content.size()));
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        const auto bytes = part(content, i);
        pieces[i].reserve(header_size + bytes.size());
        append_big_endian(pieces[i], index, 4);
        append_big_endian(pieces[i], i, 2);
        append_big_endian(pieces[i], pieces.size(), 2);
        pieces[i].insert(pieces[i].end(), bytes.begin(), bytes.end());
    }
    return pieces;
}

// Allocates the full size at once, so pieces may arrive in any order. Expecting the same index
// again discards what has arrived.
void IncomingBlocks::expect(std::uint32_t index, std::size_t size) { m_blocks[index] = {Bytes(size)}; }

std::expected<std::optional<Block>, IncomingBlocks::WrongSize> IncomingBlocks::add(ByteView message) {
    if (message.size() < header_size)
        return std::nullopt;
    const auto index = big_endian(message.first(4));
    const auto piece = big_endian(message.subspan(4, 2)), count = big_endian(message.subspan(6, 2));
    const auto bytes = message.subspan(header_size);
    const auto found = m_blocks.find(index);
    // With at most 16 pieces, the shift below stays within the 32 bits of the mask.
    if (found == m_blocks.end() || piece >= count || count > block_size / piece_size ||
        bytes.size() > piece_size)
        return std::nullopt;

    auto& [content, pieces] = found->second;
    // The count is compared first, since part() relies on a valid piece number.
    if (count != count_pieces(content.size()) || bytes.size() != part(content, piece).size())
        return std::unexpected(WrongSize());
    std::ranges::copy(bytes, part(content, piece).begin());
    // A repeated piece sets the same bit again and isn't counted twice.
    pieces |= 1u << piece;
    if (std::popcount(pieces) < static_cast<int>(count))
        return std::nullopt;
    Block block{index, std::move(content)};
    m_blocks.erase(found);
    return block;
}

} // namespace velmo::rtc
