#pragma once
#include "store/store.h"

#include <filesystem>
#include <string>

/// The contents of files, stored in numbered blocks so that a transfer can resume where it stopped. An item
/// is stored under a name that the caller chooses. All blocks but the last are full; an empty item is one
/// empty block.
///
/// Functions that take a store run in a transaction of their own; those that take a connection run in the
/// caller's.
namespace velmo::blocks {

constexpr std::int64_t block_size = 262'144;

/// How many blocks an item of this size consists of.
std::int64_t count_for(std::int64_t item_size);

/// Doesn't hold up readers of a few rows, since contents are read one block at a time.
std::expected<std::optional<Bytes>, StoreError> read_block(Store& store, std::string_view name,
                                                           std::uint32_t index);
/// Stores one block, replacing an earlier one.
sqlite::Result<void> put(sqlite::Connection& db, std::string_view name, std::uint32_t index, ByteView block);

sqlite::Result<std::uint32_t> count(sqlite::Connection& db, std::string_view name);
/// The numbers of the stored blocks, in ascending order.
sqlite::Result<std::vector<std::uint32_t>> present_indexes(sqlite::Connection& db, std::string_view name);
/// The numbers of the blocks that an item of this size still lacks, in ascending order.
std::expected<std::vector<std::uint32_t>, StoreError> missing(Store& store, std::string_view name,
                                                              std::int64_t item_size);

/// Removes an item and returns how many blocks it had.
sqlite::Result<std::int64_t> remove(sqlite::Connection& db, std::string_view name);
/// Stores a whole item, replacing any earlier one of that name.
sqlite::Result<void> insert(sqlite::Connection& db, std::string_view name, ByteView item);

struct StoredItem {
    std::int64_t size;
    std::string sha256; ///< as base64url
};
std::expected<StoredItem, StoreError> store_blob(Store& store, std::string_view name, ByteView item);

/// A block of a file on disk, cut the same way; empty past the end of the file, nothing if it can't be read.
std::optional<Bytes> read_file_block(const std::filesystem::path& file, std::uint32_t index);

} // namespace velmo::blocks
