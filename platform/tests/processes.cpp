/*
 * Checks which processes count as started by another, with this test's own process and its parent
 * as the known pair.
 */
#include "platform/processes.h"

#include <gtest/gtest.h>

#include <unistd.h>

namespace velmo {
namespace {

TEST(Processes, BelongToTheProcessThatStartedThem) {
    const auto own = static_cast<std::uint32_t>(::getpid()), parent = static_cast<std::uint32_t>(::getppid());
    EXPECT_TRUE(belongs_to(own, own));
    // Process 1 may merely have adopted an orphaned test.
    EXPECT_TRUE(belongs_to(own, parent) || parent <= 1);
    EXPECT_FALSE(belongs_to(parent, own));
    EXPECT_FALSE(belongs_to(0, own));
    EXPECT_EQ(program_of(own).filename(), "platform-tests");
    EXPECT_TRUE(program_of(0).empty());
}

} // namespace
} // namespace velmo
