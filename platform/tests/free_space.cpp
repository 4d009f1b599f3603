#include "platform/free_space.h"

#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(FreeSpace, OfAMissingFolderIsThatOfTheNearestOneAboveIt) {
    const TemporaryFolder folder;
    EXPECT_GT(free_space_at(folder.path()), 0U);
    EXPECT_GT(free_space_at(folder.path() / "not" / "made yet"), 0U);
    EXPECT_EQ(free_space_at("/proc"), 0U);
    EXPECT_EQ(free_space_at("/proc/self/status/folder"), std::nullopt);
}

} // namespace velmo
