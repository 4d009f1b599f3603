/*
 * Points stderr at /dev/full, where every write fails for lack of space, and checks that logging
 * an error throws nothing.
 */
#include "core/log.h"

#include <gtest/gtest.h>

#include <fcntl.h>
#include <unistd.h>

namespace velmo {

TEST(Print, SurvivesAFullDisk) {
    // Kept to restore stderr afterwards, or later messages of the test program would be lost.
    const int usual = ::dup(STDERR_FILENO);
    const int full = ::open("/dev/full", O_WRONLY);
    ASSERT_GE(full, 0);
    ::dup2(full, STDERR_FILENO);
    EXPECT_NO_THROW(log::error("velmo_test", "no space left"));
    ::dup2(usual, STDERR_FILENO);
    ::close(usual);
    ::close(full);
}

} // namespace velmo
