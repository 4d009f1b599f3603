#pragma once
#include "core/json.h"
#include "rtc/transfer.h"

#include <expected>
#include <map>
#include <variant>

/// What the two sides of a transfer tell each other: requests for single blocks as texts, and the blocks
/// themselves in pieces small enough for a data channel.
namespace velmo::rtc {

inline constexpr std::size_t block_size = 262'144;
inline constexpr std::size_t piece_size = 16'384;
/// Numbers from here on are no blocks.
inline constexpr std::int64_t index_end = 0x4000'0000;

struct BlockWanted {
    std::string file;
    std::int64_t index; ///< as it came, or -1 when there was none
    bool operator==(const BlockWanted&) const = default;
};
struct BlockMissing {
    bool operator==(const BlockMissing&) const = default;
};
/// Empty for a text that means nothing here.
using TransferText = std::variant<std::monostate, BlockWanted, BlockMissing>;

TransferText read_transfer_text(std::string_view text);
std::string ask_for_block(std::string_view file, std::uint32_t index);
std::string refuse_block(std::int64_t index);

/// The messages that carry a block, in their order.
std::vector<Bytes> block_pieces(std::uint32_t index, ByteView content);

/// Puts blocks together again. Holds no more memory than the blocks that were asked for.
class IncomingBlocks {
public:
    void expect(std::uint32_t index, std::size_t size);
    std::size_t count() const { return m_blocks.size(); }

    struct WrongSize {};
    /// The block that this message completes. What wasn't asked for is passed over; the error is a block
    /// whose size isn't the expected one, so that it can't belong to the file.
    std::expected<std::optional<Block>, WrongSize> take(ByteView message);

private:
    struct Incoming {
        Bytes content;
        std::uint32_t pieces = 0; ///< one bit for each that is there
    };
    std::map<std::uint32_t, Incoming> m_blocks;
};

} // namespace velmo::rtc
