/*
 * Starts velmo as a child process and learns what it costs from the kernel, mostly from files
 * under /proc, so that measuring doesn't add to the costs of the process itself. The constructor
 * returns once the log says that the window shows the account; the start time and processor time
 * are taken at that moment and then kept. Memory, libraries and wake-ups are read anew at each
 * call and need the process to be still running.
 */
#include "app/bench/running.h"

#include "app/bench/bench_account.h"
#include "core/verify.h"

#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>

namespace velmo::bench {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A file that doesn't exist yet counts as one without the line, because the stream then yields
// nothing.
bool has_line(const fs::path& file, std::string_view ending) {
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);)
        if (line.ends_with(ending))
            return true;
    return false;
}

// Reads the processor clock of another process, which adds up its threads. The result is in
// milliseconds: 1 s and 500,000,000 ns give 1500.
double processor_time(pid_t process) {
    clockid_t clock = 0;
    std::timespec time{};
    VERIFY(::clock_getcpuclockid(process, &clock) == 0 && ::clock_gettime(clock, &time) == 0);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

/// Returns the number in the line that begins with the given word.
long number_after(std::string_view word, const fs::path& file) {
    std::ifstream lines(file);
    // std::stol skips the spaces after the word and stops at the unit, so "Pss:   2048 kB" gives
    // 2048.
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(word))
            return std::stol(line.substr(word.size()));
    return 0;
}

} // namespace

Running::Running(const std::string& server, const QStringList& steps) {
    const auto log = account_folder() / "velmo.log";
    // A log from an earlier run could already contain the awaited line, and the wait below would
    // end too early.
    fs::remove(log);
    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    const auto start = Clock::now();
    QStringList arguments{"--data", QString::fromStdString(account_folder()), "--server",
                          QString::fromStdString(server)};
    for (const auto& step : steps)
        arguments << "--do" << step;
    m_process.start(VELMO_PROGRAM, arguments);
    VERIFY(m_process.waitForStarted());
    while (!has_line(log, "the window shows the account")) {
        VERIFY(Clock::now() - start < 60s);
        std::this_thread::sleep_for(1ms);
    }
    m_until_first_picture = std::chrono::duration<double, std::milli>(Clock::now() - start).count();
    m_processor_time_then = processor_time(pid_t(m_process.processId()));
}

// Waits for the end because measure_rest starts the next process on the same data folder right
// afterwards.
Running::~Running() {
    m_process.terminate();
    m_process.waitForFinished();
}

fs::path Running::system_folder() const { return fs::path("/proc") / std::to_string(m_process.processId()); }

double Running::memory(std::string_view which) const {
    // The kernel counts in kB: 143,360 become 140 MB.
    return double(number_after(which, system_folder() / "smaps_rollup")) / 1024;
}

std::set<std::string> Running::libraries() const {
    // A library is usually mapped in several pieces, which the set reduces to one name.
    std::set<std::string> names;
    std::ifstream lines(system_folder() / "maps");
    for (std::string line; std::getline(lines, line);)
        if (const auto name = fs::path(line.substr(line.rfind(' ') + 1)).filename().string();
            name.contains(".so"))
            names.insert(name);
    return names;
}

std::map<std::string, long> Running::wake_ups_of_threads() const {
    std::map<std::string, long> threads;
    for (const auto& thread : fs::directory_iterator(system_folder() / "task"))
        threads[thread.path().filename()] =
            number_after("voluntary_ctxt_switches:", thread.path() / "status");
    return threads;
}

long Running::wake_ups(std::chrono::seconds time) const {
    auto before = wake_ups_of_threads();
    std::this_thread::sleep_for(time);
    long sum = 0;
    // A thread that started meanwhile has no earlier count, so it counts from 0: one thread going
    // from 100 to 130 and a new one with 5 make 35.
    for (const auto& [thread, count] : wake_ups_of_threads())
        sum += count - before[thread];
    return sum;
}

void run_again(const QStringList& arguments) {
    QProcess process;
    process.setProcessChannelMode(QProcess::ForwardedChannels);
    process.start("/proc/self/exe", arguments);
    VERIFY(process.waitForFinished(-1) && process.exitCode() == 0);
}

} // namespace velmo::bench
