#include "store/blocks.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "platform/file_io.h"
#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>

#include <gmock/gmock.h>

namespace velmo::blocks {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct BlocksTest : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Store> store = Store::open(folder.path() / "velmo.db", Secret<32>::random()).value();

    std::vector<std::size_t> lengths(std::string_view name) {
        return store
            ->read([&](sqlite::Connection& db) {
                return db.all<std::size_t>("SELECT length(data) FROM fileBlock WHERE file = ? ORDER BY idx",
                                           name);
            })
            .value();
    }
    static Bytes item(std::size_t size) {
        Bytes bytes(size);
        for (std::size_t i = 0; i < size; ++i)
            bytes[i] = static_cast<std::uint8_t>(i * 31 + i / block_size);
        return bytes;
    }
};

TEST_F(BlocksTest, CutsAnItemIntoBlocks) {
    const struct {
        std::size_t size;
        std::vector<std::size_t> blocks;
    } cases[] = {
        {600'000, {262'144, 262'144, 75'712}},
        {262'145, {262'144, 1}},
        {262'144, {262'144}},
        {1, {1}},
        {0, {0}},
    };
    // All under one name, each shorter than the previous one: nothing of the old item may remain.
    for (const auto& [size, blocks] : cases) {
        auto stored = store_blob(*store, "item", item(size)).value();
        EXPECT_EQ(stored.size, static_cast<std::int64_t>(size));
        EXPECT_EQ(stored.sha256, b64url(sha256(item(size))));
        EXPECT_EQ(lengths("item"), blocks);
        EXPECT_EQ(count_for(stored.size), static_cast<std::int64_t>(blocks.size()));
    }
}

TEST_F(BlocksTest, ListsTheMissingBlocks) {
    EXPECT_THAT(missing(*store, "item", 0).value(), ElementsAre(0));
    ASSERT_TRUE(store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(put(db, "item", 0, item(block_size)));
        TRY(put(db, "item", 2, item(10)));
        return put(db, "item", 2, item(75'712));
    }));
    EXPECT_THAT(missing(*store, "item", 600'000).value(), ElementsAre(1));
    EXPECT_THAT(missing(*store, "item", 100).value(), IsEmpty());
    EXPECT_EQ(read_block(*store, "item", 2).value(), item(75'712));
    EXPECT_EQ(read_block(*store, "item", 1).value(), std::nullopt);
}

TEST_F(BlocksTest, ReadsFilesOnTheDiskInTheSameBlocks) {
    auto file = folder.path() / "file";
    ASSERT_TRUE(files::replace(file, item(block_size + 3)));
    EXPECT_EQ(read_file_block(file, 0)->size(), block_size);
    EXPECT_EQ(read_file_block(file, 1)->size(), 3);
    EXPECT_EQ(read_file_block(file, 2), Bytes());
    EXPECT_EQ(read_file_block(folder.path() / "none", 0), std::nullopt);
    EXPECT_EQ(read_file_block(folder.path(), 0), std::nullopt);
}

} // namespace
} // namespace velmo::blocks
