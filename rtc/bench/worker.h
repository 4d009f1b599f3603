#pragma once
#include "core/verify.h"

#include <fmt/format.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <fstream>
#include <functional>
#include <string>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

namespace velmo::rtc {

/// The processor time that a process has used, in seconds.
inline double processor_seconds(const std::string& process = "self") {
    std::ifstream file("/proc/" + process + "/stat");
    std::string word;
    double ticks = 0;
    for (int i = 1; i <= 15 && file >> word; ++i) // assumes that the program's name contains no spaces
        if (i >= 14)
            ticks += std::stod(word);
    return ticks / static_cast<double>(::sysconf(_SC_CLK_TCK));
}

/// In megabytes; memory shared with other processes counts proportionally.
inline double memory(const std::string& process = "self") {
    std::ifstream file("/proc/" + process + "/smaps_rollup");
    for (std::string word; file >> word;)
        if (double kilobytes = 0; word == "Pss:" && file >> kilobytes)
            return kilobytes / 1000;
    return 0;
}

/// A part of the benchmark in a separate process, so that it isn't measured together with the others. This
/// process has no threads, so it can be forked.
class Worker {
public:
    explicit Worker(const std::function<void()>& work) {
        std::array<int, 2> output{};
        VERIFY(::pipe(output.data()) == 0);
        m_process = ::fork();
        VERIFY(m_process >= 0);
        if (m_process == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGKILL); // no worker is left behind if the benchmark is interrupted
            ::dup2(output[1], STDOUT_FILENO);
            work();
            std::fflush(stdout);
            ::pause();
        }
        ::close(output[1]);
        m_output = ::fdopen(output[0], "r");
    }
    ~Worker() {
        stop();
        ::waitpid(m_process, nullptr, 0);
        std::fclose(m_output);
    }
    Worker(const Worker&) = delete;
    Worker& operator=(const Worker&) = delete;

    /// Stopping several at once is much faster than one by one, since they compete for the processor.
    void stop() const { ::kill(m_process, SIGKILL); }

    /// The next line that the worker prints.
    std::string line() {
        std::array<char, 200> text{};
        VERIFY(std::fgets(text.data(), text.size(), m_output));
        std::string line = text.data();
        line.pop_back();
        return line;
    }
    double number() { return std::stod(line()); }

    /// The processor time that the worker has used, in seconds.
    double processor_seconds() const { return rtc::processor_seconds(std::to_string(m_process)); }
    double memory() const { return rtc::memory(std::to_string(m_process)); }

private:
    pid_t m_process;
    std::FILE* m_output;
};

template <class Value> void say(const Value& value) {
    fmt::print("{}\n", value);
    std::fflush(stdout);
}

} // namespace velmo::rtc
