#include "app/bench/running.h"

#include "app/bench/account.h"
#include "core/verify.h"

#include <ctime>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

namespace velmo::bench {

namespace fs = std::filesystem;

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

bool has_line(const fs::path& file, std::string_view ending) {
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);)
        if (line.ends_with(ending))
            return true;
    return false;
}

double processor_time(pid_t process) {
    clockid_t clock = 0;
    std::timespec time{};
    VERIFY(::clock_getcpuclockid(process, &clock) == 0 && ::clock_gettime(clock, &time) == 0);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

/// The number in the line that begins with this word.
long number_after(std::string_view word, const fs::path& file) {
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(word))
            return std::stol(line.substr(word.size()));
    return 0;
}

std::map<std::string, long> wake_ups_of_threads(const fs::path& process) {
    std::map<std::string, long> threads;
    for (const auto& thread : fs::directory_iterator(process / "task"))
        threads[thread.path().filename()] =
            number_after("voluntary_ctxt_switches:", thread.path() / "status");
    return threads;
}

} // namespace

Running::Running(const std::string& server) {
    const auto log = account_folder() / "velmo.log";
    fs::remove(log);
    m_process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
    const auto start = Clock::now();
    m_process.start(VELMO_PROGRAM, {"--data", QString::fromStdString(account_folder()), "--server",
                                    QString::fromStdString(server)});
    VERIFY(m_process.waitForStarted());
    while (!has_line(log, "the window shows the account")) {
        VERIFY(Clock::now() - start < 60s);
        std::this_thread::sleep_for(1ms);
    }
    m_until_first_picture = std::chrono::duration<double, std::milli>(Clock::now() - start).count();
    m_processor_time_then = processor_time(pid_t(m_process.processId()));
}

Running::~Running() {
    m_process.terminate();
    m_process.waitForFinished();
}

fs::path Running::system_folder() const { return fs::path("/proc") / std::to_string(m_process.processId()); }

double Running::memory(std::string_view which) const {
    return double(number_after(which, system_folder() / "smaps_rollup")) / 1024;
}

long Running::wake_ups(std::chrono::seconds time) const {
    return bench::wake_ups(system_folder(), [&] { std::this_thread::sleep_for(time); });
}

long wake_ups(const fs::path& process, const std::function<void()>& meanwhile) {
    auto before = wake_ups_of_threads(process);
    meanwhile();
    long sum = 0;
    for (const auto& [thread, count] : wake_ups_of_threads(process))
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
