#pragma once
#include "core/json.h"
#include "rtc/transfer.h"

#include <expected>
#include <map>
#include <variant>

/// The messages of a transfer: requests for single blocks as text, and the blocks themselves in pieces that
/// fit into a data channel's messages.
namespace velmo::rtc {

inline constexpr std::size_t block_size = 262'144;
inline constexpr std::size_t piece_size = 16'384;
/// Block numbers are smaller than this.
inline constexpr std::int64_t index_end = 0x4000'0000;

struct BlockWanted {
    std::string file;
    std::int64_t index; ///< as received, or -1 if there was none
    bool operator==(const BlockWanted&) const = default;
};
struct BlockMissing {
    bool operator==(const BlockMissing&) const = default;
};
/// Empty for a text that has no meaning here.
using TransferText = std::variant<std::monostate, BlockWanted, BlockMissing>;

TransferText read_transfer_text(std::string_view text);
std::string ask_for_block(std::string_view file, std::uint32_t index);
std::string refuse_block(std::int64_t index);

/// The messages that transmit a block, in order.
std::vector<Bytes> block_pieces(std::uint32_t index, ByteView content);

/// Reassembles blocks. Never needs more memory than the blocks that were requested.
class IncomingBlocks {
public:
    void expect(std::uint32_t index, std::size_t size);
    std::size_t count() const { return m_blocks.size(); }

    struct WrongSize {};
    /// Returns the block that this message completes, if any. Unrequested blocks are ignored. Fails if a
    /// block has the wrong size and so can't belong to the file.
    std::expected<std::optional<Block>, WrongSize> add(ByteView message);

private:
    struct Incoming {
        Bytes content;
        std::uint32_t pieces = 0; ///< one bit for each piece that has arrived
    };
    std::map<std::uint32_t, Incoming> m_blocks;
};

} // namespace velmo::rtc
