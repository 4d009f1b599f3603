#include "server/ledger.h"

#include <boost/asio/io_context.hpp>
#include <gtest/gtest.h>

namespace velmo::server::test {

TEST(Ledger, OneBadJobDoesntUndoTheOthers) {
    boost::asio::io_context loop;
    std::vector<std::string> results;
    {
        auto ledger = Ledger::open(":memory:", "CREATE TABLE entry (name TEXT UNIQUE)", loop.get_executor());
        ASSERT_TRUE(ledger);
        for (std::string name : {"a", "b", "a", "c"}) {
            auto insert = [name](sqlite::Connection& database) -> sqlite::Result<std::int64_t> {
                TRY(database.run("INSERT INTO entry VALUES (?)", name));
                return database.one<std::int64_t>("SELECT count(*) FROM entry");
            };
            (*ledger)->run(insert, [&results, name](const sqlite::Result<std::int64_t>& count) {
                results.push_back(name + (count ? std::to_string(*count) : "-"));
            });
        }
    }
    loop.run();
    EXPECT_EQ(results, (std::vector<std::string>{"a1", "b2", "a-", "c3"}));
}

} // namespace velmo::server::test
