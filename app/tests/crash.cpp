#include "app/start/crash.h"

#include "core/verify.h"
#include "platform/file_io.h"
#include "platform/tests/temporary_folder.h"

#include <array>
#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <stdexcept>
#include <sys/wait.h>
#include <thread>

namespace velmo {

using testing::HasSubstr;

namespace {

int fill_the_stack(int depth) {
    std::array<volatile char, 4096> page{};
    page[0] = 1;
    return depth < 0 ? 0 : fill_the_stack(depth + 1) + page[0];
}

/// Runs `doing` in a child process and returns the signal that ended it.
int signal_after(const std::function<void()>& doing) {
    const auto child = ::fork();
    if (child == 0) {
        ::close(STDERR_FILENO);
        doing();
        ::_exit(0);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    return WIFSIGNALED(status) ? WTERMSIG(status) : 0;
}

std::string content_of(const std::filesystem::path& path) {
    const auto content = files::read(path).value();
    return content ? std::string(text_of(*content)) : std::string();
}

} // namespace

TEST(Crash, EveryKindLeavesAReportAndOpensTheMessageBox) {
    const struct {
        void (*crash)();
        int signal;
        const char* report;
        const char* told; ///< what the message box is given
    } cases[] = {
        {[] { VERIFY(1 > 2); }, SIGABRT, "verification failed: 1 > 2", "verification failed: 1 > 2>"},
        {[] { std::thread([] { throw std::runtime_error("not caught"); }).join(); }, SIGABRT, "not caught",
         "<not caught>"},
        {[] { std::raise(SIGSEGV); }, SIGSEGV, "Segmentation fault", "<>"},
        {[] { fill_the_stack(0); }, SIGSEGV, "Segmentation fault", "<>"},
    };
    for (const auto& [crash, signal, report, told] : cases) {
        const TemporaryFolder folder;
        const auto log = folder.path() / "velmo.log", box = folder.path() / "box";
        std::ofstream(log) << "a line\n";
        EXPECT_EQ(signal_after([&] {
                      report_crashes(log);
                      tell_of_crashes_by({"/bin/sh", "-c", "echo \"<$0>\" > " + box.native()});
                      crash();
                  }),
                  signal);
        EXPECT_THAT(content_of(log), testing::StartsWith("a line\npanic: "));
        EXPECT_THAT(content_of(log), HasSubstr(report));
        for (int tries = 0; tries < 500 && !content_of(box).ends_with('\n'); ++tries)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_THAT(content_of(box), HasSubstr(told));
    }
}

} // namespace velmo
