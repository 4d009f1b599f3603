#pragma once
#include "core/bytes.h"
#include "core/room.h"

#include <boost/asio/awaitable.hpp>

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// Transfers the content of a file directly from one PC to another.
///
/// The content is split into blocks of 262,144 bytes, numbered from 0. The last block contains the rest; an
/// empty file is one empty block. The receiver requests only the blocks it lacks, so an interrupted transfer
/// can be continued by a new one.
///
/// The two sides meet in a room on the account server, which is created for this transfer and announced in a
/// sealed message. Both functions run on their caller's executor until the transfer ends; cancelling them
/// ends it immediately. The other side sees this PC's network address.
namespace velmo::rtc {

struct Block {
    std::uint32_t index = 0;
    Bytes content{};
    bool operator==(const Block&) const = default;
};

/// Receives the blocks. Its functions are called one at a time.
class BlockSink {
public:
    virtual ~BlockSink() = default;
    /// Receives one to four requested blocks of the correct size. More arrive in the meantime: storing
    /// several at once is what makes a transfer fast. Return false to end the transfer.
    virtual boost::asio::awaitable<bool> store(std::vector<Block> blocks) = 0;
};

/// Provides the requested blocks. Its function is called one at a time.
class BlockSource {
public:
    virtual ~BlockSource() = default;
    /// Returns nothing if there is no such block or it can't be read; the other side then gives up.
    virtual boost::asio::awaitable<std::optional<Bytes>> read(std::uint32_t index) = 0;
};

struct Meeting {
    std::string server; ///< the account server's full WebSocket address
    Room room;
};

struct FileRequest {
    std::string file; ///< the id by which both sides know the file
    std::int64_t size = 0;
    std::vector<std::uint32_t> missing{}; ///< the blocks to fetch, in this order
};

/// Fetches blocks and returns true once the sink has stored all of them. Ends after this long without a sign
/// of life from the other side.
boost::asio::awaitable<bool> fetch_blocks(Meeting meeting, FileRequest request,
                                          std::shared_ptr<BlockSink> sink,
                                          std::chrono::milliseconds patience = std::chrono::seconds(30));

/// Serves one file until the other side leaves, or gives no sign of life for this long.
boost::asio::awaitable<void> serve_blocks(Meeting meeting, std::string file,
                                          std::shared_ptr<BlockSource> source,
                                          std::chrono::milliseconds patience = std::chrono::seconds(60));

} // namespace velmo::rtc
