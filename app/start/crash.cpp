#include "app/start/crash.h"

#include "core/verify.h"

#include <array>
#include <atomic>
#include <csignal>
#include <cstring>
#include <exception>
#include <execinfo.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace velmo {

namespace {

constexpr std::array crashes{SIGSEGV, SIGABRT, SIGBUS, SIGFPE, SIGILL, SIGSYS};
constexpr unsigned longest_report = 5; ///< seconds

/// Prepared in advance, because nothing may be allocated during a crash.
struct Preparations {
    std::string log;
    std::vector<std::string> command;
    /// Of the command, with a place for the last words; empty without a command.
    std::vector<char*> arguments;
    std::array<char, 65536> stack{}; ///< for the signal handler, because the crashed stack may be full
};

Preparations& preparations() {
    static auto& prepared = *new Preparations; // never destroyed, so that even the last crash is reported
    return prepared;
}

void write_text(int file, const char* text) {
    [[maybe_unused]] const auto written = ::write(file, text, std::strlen(text));
}

void write_report(int file, int signal) {
    std::array<void*, 64> calls{};
    write_text(file, "panic: ");
    write_text(file, *last_words() ? last_words() : ::sigdescr_np(signal));
    write_text(file, "\n");
    ::backtrace_symbols_fd(calls.data(), ::backtrace(calls.data(), calls.size()), file);
    write_text(file, "\n");
}

void start_command(const Preparations& prepared) {
    // Unlike fork(), _Fork() doesn't wait for locks that the crashed code may hold.
    if (prepared.arguments.empty() || ::_Fork() != 0)
        return;
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::execv(prepared.arguments.front(), prepared.arguments.data());
    ::_exit(127);
}

/// Interrupts any other code, so it must not use Qt, the heap or locks.
void take_crash(int signal) {
    static std::atomic_flag reporting;
    while (reporting.test_and_set())
        ::pause(); // another thread is already reporting, and ends the program afterwards
    ::alarm(longest_report);

    const auto& prepared = preparations();
    start_command(prepared);
    write_report(STDERR_FILENO, signal);
    if (const int log = ::open(prepared.log.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC); log >= 0)
        write_report(log, signal);

    ::signal(signal, SIG_DFL);
    ::raise(signal);
}

[[noreturn]] void take_exception() {
    try {
        if (const auto thrown = std::current_exception())
            std::rethrow_exception(thrown);
    } catch (const std::exception& exception) {
        set_last_words(exception.what());
    } catch (...) {
        set_last_words("an exception of an unknown kind");
    }
    std::abort();
}

} // namespace

void report_crashes(const std::filesystem::path& log) {
    auto& prepared = preparations();
    prepared.log = log;

    rlimit core_size{};
    ::getrlimit(RLIMIT_CORE, &core_size);
    core_size.rlim_cur = 0;
    ::setrlimit(RLIMIT_CORE, &core_size);
    std::set_terminate(take_exception);
    // The first call loads a library, which a crashed program can't do.
    std::array<void*, 1> call{};
    ::backtrace(call.data(), call.size());

    const stack_t stack{.ss_sp = prepared.stack.data(), .ss_flags = 0, .ss_size = prepared.stack.size()};
    ::sigaltstack(&stack, nullptr);
    struct sigaction action{};
    action.sa_handler = take_crash;
    action.sa_flags = SA_ONSTACK;
    for (const int signal : crashes)
        ::sigaction(signal, &action, nullptr);
}

void tell_of_crashes_by(std::vector<std::string> command) {
    auto& prepared = preparations();
    prepared.command = std::move(command);
    for (auto& word : prepared.command)
        prepared.arguments.push_back(word.data());
    prepared.arguments.push_back(const_cast<char*>(last_words()));
    prepared.arguments.push_back(nullptr);
}

} // namespace velmo
