#include "messenger/operation.h"

#include <gtest/gtest.h>

#include <thread>

namespace velmo {
namespace {

TEST(OperationTest, DeliversOnceWhicheverComesFirst) {
    for (bool result_first : {true, false}) {
        Operation<int>::Promise promise;
        auto operation = promise.operation();
        std::vector<int> results;
        auto callback = [&](Result<int> result) { results.push_back(result.value()); };
        if (result_first)
            promise.finish(7);
        std::move(operation).then(callback);
        if (!result_first)
            promise.finish(7);
        EXPECT_EQ(results, std::vector{7});
    }
}

TEST(OperationTest, GivesStoppedWhenNobodyFinishesIt) {
    auto operation = Operation<>::Promise().operation();
    EXPECT_EQ(std::move(operation).wait().error(), MessengerError::Stopped);
}

TEST(OperationTest, WaitsForAnotherThread) {
    Operation<std::string>::Promise promise;
    auto operation = promise.operation();
    std::jthread worker([&] { promise.finish("done"); });
    EXPECT_EQ(std::move(operation).wait(), "done");
}

} // namespace
} // namespace velmo
