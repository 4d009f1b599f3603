#pragma once
#include <gtest/gtest.h>

#include <cstdio>
#include <sys/wait.h>
#include <unistd.h>

namespace velmo {

constexpr int skipped = 77;

/// Runs the body in a child process and returns its id. No database may be open at that moment: both
/// processes would believe that they own it.
template <typename Body> pid_t start_child(Body&& body) {
    std::fflush(stdout);
    pid_t child = ::fork();
    if (child == 0) {
        body();
        std::fflush(stdout);
        ::_exit(testing::Test::IsSkipped() ? skipped : testing::Test::HasFailure() ? 1 : 0);
    }
    return child;
}

/// Runs the body in a child process and waits for it. Its expectations count for this test.
template <typename Body> void run_in_child(Body&& body) {
    int status = 0;
    ASSERT_GT(::waitpid(start_child(body), &status, 0), 0);
    if (WIFEXITED(status) && WEXITSTATUS(status) == skipped)
        GTEST_SKIP();
    EXPECT_EQ(status, 0);
}

} // namespace velmo
