/*
 * Keeps item contents as rows of fileBlock, found by name and index. The function missing compares
 * the stored indexes with the number that count_for expects, put fills single gaps, and insert and
 * store_blob write a whole item at once. Both insert and read_file_block cut at multiples of
 * block_size, so an index stands for the same range of bytes in the database and on disk.
 */
#include "store/blocks.h"

#include "core/base64url.h"
#include "core/hash.h"

#include <sqlite3.h>

#include <algorithm>
#include <fstream>
#include <limits>

namespace velmo::blocks {

std::int64_t count_for(std::int64_t item_size) {
    // Rounds up without adding to item_size first, which could overflow: 262,144 bytes give 1
    // block, 262,145 give 2. Zero counts as 1 because insert writes one block even for an empty
    // item.
    return item_size <= 0 ? 1 : (item_size - 1) / block_size + 1;
}

std::expected<std::optional<Bytes>, StoreError> read_block(Store& store, std::string_view name,
                                                           std::uint32_t index) {
    return store.read_aside([&](sqlite::Connection& db) {
        return db.first<Bytes>("SELECT data FROM fileBlock WHERE file = ? AND idx = ?", name, index);
    });
}

sqlite::Result<void> put(sqlite::Connection& db, std::string_view name, std::uint32_t index, ByteView block) {
    TRY(db.run("INSERT OR REPLACE INTO fileBlock(file, idx, data) VALUES (?, ?, ?)", name, index, block));
    return {};
}

sqlite::Result<std::uint32_t> count(sqlite::Connection& db, std::string_view name) {
    return db.one<std::uint32_t>("SELECT COUNT(*) FROM fileBlock WHERE file = ?", name);
}

sqlite::Result<std::vector<std::uint32_t>> present_indexes(sqlite::Connection& db, std::string_view name) {
    return db.all<std::uint32_t>("SELECT idx FROM fileBlock WHERE file = ? ORDER BY idx", name);
}

std::expected<std::vector<std::uint32_t>, StoreError> missing(Store& store, std::string_view name,
                                                              std::int64_t item_size) {
    auto blocks = count_for(item_size);
    // The loop below counts in 32 bits; with more blocks than this, index would wrap to 0 and the
    // loop would never end.
    if (blocks > std::numeric_limits<std::uint32_t>::max())
        return std::unexpected(sqlite::Error(SQLITE_TOOBIG, "no item has that many blocks"));
    auto present = TRY(store.read([&](sqlite::Connection& db) { return present_indexes(db, name); }));
    std::vector<std::uint32_t> lacking;
    auto next = present.begin();
    // Walks both ascending sequences together: of 3 blocks with 0 and 2 present, only 1 is
    // lacking.
    for (std::uint32_t index = 0; index < blocks; ++index) {
        if (next != present.end() && *next == index)
            ++next;
        else
            lacking.push_back(index);
    }
    return lacking;
}

sqlite::Result<std::int64_t> remove(sqlite::Connection& db, std::string_view name) {
    return db.run("DELETE FROM fileBlock WHERE file = ?", name);
}

sqlite::Result<void> insert(sqlite::Connection& db, std::string_view name, ByteView item) {
    // Without this, a shorter new item would keep the last blocks of a longer earlier one.
    TRY(remove(db, name));
    std::int64_t index = 0;
    do {
        auto block = item.first(std::min<std::size_t>(item.size(), block_size));
        TRY(db.run("INSERT INTO fileBlock(file, idx, data) VALUES (?, ?, ?)", name, index++, block));
        item = item.subspan(block.size());
    } while (!item.empty());
    return {};
}

std::expected<StoredItem, StoreError> store_blob(Store& store, std::string_view name, ByteView item) {
    TRY(store.write([&](sqlite::Connection& db) { return insert(db, name, item); }));
    return StoredItem(static_cast<std::int64_t>(item.size()), b64url(sha256(item)));
}

std::optional<Bytes> read_file_block(const std::filesystem::path& file, std::uint32_t index) {
    std::ifstream stream(file, std::ios::binary);
    if (!stream.seekg(index * block_size))
        return std::nullopt;
    Bytes block(block_size);
    stream.read(reinterpret_cast<char*>(block.data()), block_size);
    // A short last block sets only the eof and fail bits, so it isn't an error here; gcount then
    // gives its true length.
    if (stream.bad())
        return std::nullopt;
    block.resize(static_cast<std::size_t>(stream.gcount()));
    return block;
}

} // namespace velmo::blocks
