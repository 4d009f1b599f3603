#pragma once
#include "store/store.h"

#include <filesystem>
#include <string>

/// The contents of files, in numbered blocks, so that a transfer can go on where it stopped. An item goes by
/// a name that its user chooses. All blocks are full but the last; an empty item is one empty block.
///
/// What takes a store runs in a transaction of its own, what takes a connection in that of its caller.
namespace velmo::blocks {

constexpr std::int64_t block_size = 262'144;

/// How many blocks an item of this size has.
std::int64_t count_for(std::int64_t item_size);

/// Nobody who reads a few rows waits for it: contents are read block after block.
std::expected<std::optional<Bytes>, StoreError> read_block(Store& store, std::string_view name,
                                                           std::uint32_t index);
/// Stores one block, also in the place of an earlier one.
sqlite::Result<void> put(sqlite::Connection& db, std::string_view name, std::uint32_t index, ByteView block);

sqlite::Result<std::uint32_t> count(sqlite::Connection& db, std::string_view name);
/// The numbers of the blocks that are here, in rising order.
sqlite::Result<std::vector<std::uint32_t>> present_indexes(sqlite::Connection& db, std::string_view name);
/// The numbers of the blocks that an item of this size still lacks, in rising order.
std::expected<std::vector<std::uint32_t>, StoreError> missing(Store& store, std::string_view name,
                                                              std::int64_t item_size);

/// Removes an item and tells how many blocks it had.
sqlite::Result<std::int64_t> remove(sqlite::Connection& db, std::string_view name);
/// Stores a whole item in the place of whatever had its name.
sqlite::Result<void> insert(sqlite::Connection& db, std::string_view name, ByteView item);

struct StoredItem {
    std::int64_t size;
    std::string sha256; ///< as base64url
};
std::expected<StoredItem, StoreError> store_blob(Store& store, std::string_view name, ByteView item);

/// A block of a file on the disk, cut in the same way; empty behind its end, none when it can't be read.
std::optional<Bytes> read_file_block(const std::filesystem::path& file, std::uint32_t index);

} // namespace velmo::blocks
