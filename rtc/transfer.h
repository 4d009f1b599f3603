#pragma once
#include "core/bytes.h"
#include "core/room.h"

#include <boost/asio/awaitable.hpp>

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// A file's content straight from one PC to another.
///
/// It goes in blocks of 262,144 bytes, numbered from 0. The last one has the rest; an empty file is one empty
/// block. Whoever lacks some of them asks for these alone, so a transfer that broke off goes on with a new
/// one.
///
/// The two sides meet in a room on the account server, made for this one transfer and told to the other side
/// in a sealed message. Both functions run until the transfer ends, on the executor of their caller;
/// cancelling them ends it at once. The other side sees this PC's network address.
namespace velmo::rtc {

struct Block {
    std::uint32_t index = 0;
    Bytes content{};
    bool operator==(const Block&) const = default;
};

/// Takes what arrives. Its functions are called one after the other.
class BlockSink {
public:
    virtual ~BlockSink() = default;
    /// One to four blocks, each of them asked for, and as long as it has to be. More come in meanwhile:
    /// storing them in one go is what makes a transfer fast. False ends the transfer.
    virtual boost::asio::awaitable<bool> store(std::vector<Block> blocks) = 0;
};

/// Gives what is asked for. Its function is called by one at a time.
class BlockSource {
public:
    virtual ~BlockSource() = default;
    /// None when the file has no such block or it can't be read: the other side then gives up.
    virtual boost::asio::awaitable<std::optional<Bytes>> read(std::uint32_t index) = 0;
};

struct Meeting {
    std::string server; ///< the account server's full WebSocket address
    Room room;
};

struct FileRequest {
    std::string file; ///< the id that both sides know it by
    std::int64_t size = 0;
    std::vector<std::uint32_t> missing{}; ///< the blocks to fetch, in this order
};

/// Fetches blocks; true once the sink has stored all of them. Without a sign of life from the other side for
/// so long, the transfer ends.
boost::asio::awaitable<bool> fetch_blocks(Meeting meeting, FileRequest request,
                                          std::shared_ptr<BlockSink> sink,
                                          std::chrono::milliseconds patience = std::chrono::seconds(30));

/// Serves one file until the other side leaves, or gives no sign of life for so long.
boost::asio::awaitable<void> serve_blocks(Meeting meeting, std::string file,
                                          std::shared_ptr<BlockSource> source,
                                          std::chrono::milliseconds patience = std::chrono::seconds(60));

} // namespace velmo::rtc
