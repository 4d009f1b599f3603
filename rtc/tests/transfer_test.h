#pragma once
#include "platform/tests/temporary_folder.h"
#include "rtc/transfer.h"
#include "server/server.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_future.hpp>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <numeric>

namespace velmo::rtc {

using namespace std::chrono_literals;
using boost::asio::awaitable;

constexpr std::int64_t block_length = 262'144;

/// A file in which every block is different.
struct TestFile : BlockSource {
    explicit TestFile(std::int64_t length) : size(length) {}

    awaitable<std::optional<Bytes>> read(std::uint32_t index) override {
        ++reads;
        co_return block(index);
    }
    std::optional<Bytes> block(std::uint32_t index) const {
        const auto start = index * block_length;
        if (start >= size && index > 0)
            return std::nullopt;
        Bytes bytes(std::min(block_length, size - start));
        for (std::size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<std::uint8_t>(index + i / 251);
        return bytes;
    }
    std::vector<std::uint32_t> indexes() const {
        std::vector<std::uint32_t> all(std::max<std::int64_t>(1, (size + block_length - 1) / block_length));
        std::iota(all.begin(), all.end(), 0);
        return all;
    }
    FileRequest request() const { return {"file", size, indexes()}; }

    std::int64_t size;
    std::atomic<int> reads = 0;
};

struct TestSink : BlockSink {
    awaitable<bool> store(std::vector<Block> arrived) override {
        for (auto& [index, content] : arrived)
            EXPECT_TRUE(blocks.emplace(index, std::move(content)).second)
                << "block " << index << " came twice";
        co_return stored();
    }
    bool holds(const TestFile& file) const {
        return std::ranges::all_of(file.indexes(), [&](auto index) {
            const auto found = blocks.find(index);
            return found != blocks.end() && found->second == file.block(index);
        });
    }

    std::map<std::uint32_t, Bytes> blocks;
    std::function<bool()> stored = [] { return true; };
};

/// Two sides that meet on a real server.
struct TransferTest : testing::Test {
    ~TransferTest() override { pool.join(); }

    template <class T> std::future<T> begin(awaitable<T> work) {
        return boost::asio::co_spawn(pool, std::move(work), boost::asio::use_future);
    }
    Meeting meeting() const { return {server->url(), room}; }

    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    Room room = Room::generate(false);
    boost::asio::thread_pool pool{4};
    std::shared_ptr<TestSink> sink = std::make_shared<TestSink>();
};

} // namespace velmo::rtc
