#include "server/database_queue.h"

#include <boost/asio/io_context.hpp>
#include <gtest/gtest.h>

namespace velmo::server::test {

TEST(DatabaseQueue, OneBadJobDoesntUndoTheOthers) {
    boost::asio::io_context loop;
    std::vector<std::string> results;
    {
        auto database =
            DatabaseQueue::open(":memory:", "CREATE TABLE entry (name TEXT UNIQUE)", loop.get_executor());
        ASSERT_TRUE(database);
        for (std::string name : {"a", "b", "a", "c"}) {
            auto insert = [name](sqlite::Connection& database) -> sqlite::Result<std::int64_t> {
                TRY(database.run("INSERT INTO entry VALUES (?)", name));
                return database.one<std::int64_t>("SELECT count(*) FROM entry");
            };
            (*database)->run(insert, [&results, name](const sqlite::Result<std::int64_t>& count) {
                results.push_back(name + (count ? std::to_string(*count) : "-"));
            });
        }
    }
    loop.run();
    EXPECT_EQ(results, (std::vector<std::string>{"a1", "b2", "a-", "c3"}));
}

} // namespace velmo::server::test
