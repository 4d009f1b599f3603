#include "app/start/log_file.h"

#include "app/start/options.h"
#include "core/print.h"
#include "core/verify.h"

#include <QCoreApplication>
#include <fmt/chrono.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <fcntl.h>

namespace velmo {

namespace fs = std::filesystem;

namespace {

Descriptor open_log(const fs::path& folder) {
    const auto log = folder / "velmo.log";
    std::error_code first_run;
    fs::rename(log, folder / "velmo.old.log", first_run);
    return Descriptor(::open(log.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600));
}

std::string line_of(log::Level level, std::string_view target, std::string_view text) {
    using namespace std::chrono;
    constexpr std::array levels{"error", "warn ", "info ", "debug", "trace"};
    const auto now = system_clock::now();
    auto line =
        fmt::format("{:%Y-%m-%d %H:%M:%S}.{:03} {} {}: {}", fmt::localtime(system_clock::to_time_t(now)),
                    duration_cast<milliseconds>(now.time_since_epoch()).count() % 1000,
                    levels[static_cast<std::size_t>(level)], target, text);
    // Error texts may contain what others sent, which must not look like a log line of its own.
    std::ranges::replace_if(line, [](char character) { return character >= 0 && character < ' '; }, ' ');
    return line + '\n';
}

/// Qt found no screen, for example on a text console or over ssh.
[[noreturn]] void leave_without_a_screen() {
    print(stderr, "velmo found no screen for its window. Start it in a desktop session.\n");
    std::_Exit(1);
}

void take_from_qt(QtMsgType type, const QMessageLogContext&, const QString& text) {
    constexpr auto component = "velmo::qt";
    const auto line = text.toStdString();
    switch (type) {
    case QtDebugMsg:
        return log::debug(component, "{}", line);
    case QtInfoMsg:
        return log::info(component, "{}", line);
    case QtWarningMsg:
        return log::warn(component, "{}", line);
    case QtFatalMsg:
        if (QCoreApplication::startingUp())
            leave_without_a_screen();
        set_last_words(line); // Qt ends the program next
        [[fallthrough]];
    case QtCriticalMsg:
        return log::error(component, "{}", line);
    }
}

LogFilter chosen_filter() {
    constexpr auto usual = "warn,velmo_messenger=info,velmo_rtc=info,velmo_net=info,velmo_store=info,"
                           "velmo_core=info,velmo=info";
    return LogFilter(process_environment("VELMO_LOG").value_or(usual));
}

void take_all_lines(LogFile& log) {
    log::set_sink(log);
    qInstallMessageHandler(take_from_qt);
}

} // namespace

LogFile::LogFile(const fs::path& folder, LogFilter filter)
    : m_filter(std::move(filter)), m_file(open_log(folder)) {}

void LogFile::write(log::Level level, std::string_view target, std::string_view text) {
    const auto line = line_of(level, target, text);
    // Writes in a single call, so that lines from several threads don't mix. There is nowhere to report a
    // failure.
    [[maybe_unused]] const auto written =
        ::write(m_file ? m_file.number() : STDERR_FILENO, line.data(), line.size());
}

void start_log(const fs::path& folder) {
    // Never destroyed, because detached threads may log until the very end.
    static auto& log = *new LogFile(folder, chosen_filter());
    take_all_lines(log);
}

void start_log_on_terminal() {
    static auto& log = *new LogFile(chosen_filter());
    take_all_lines(log);
}

} // namespace velmo
