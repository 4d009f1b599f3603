#pragma once
#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace velmo::selftest {

enum class Outcome : std::uint8_t {
    Ok,   ///< works, or a fact that was determined
    Fail, ///< doesn't work, or couldn't be tested
    Skip, ///< doesn't apply to this PC or this run
};

/// One line of the report.
struct CheckResult {
    std::string name;
    Outcome outcome;
    std::optional<double> took_ms;
    std::string detail; ///< what was found, or why it failed
};

/// What a check found, or why it failed: the detail shown on its line.
using Finding = std::expected<std::string, std::string>;

/// Measures how long something takes, in milliseconds.
class Stopwatch {
public:
    double ms() const { return std::chrono::duration<double, std::milli>(Clock::now() - m_start).count(); }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point m_start = Clock::now();
};

/// The lines of the report, in order. To be used by one thread.
class CheckList {
public:
    /// The report leaves the PC, and error texts often contain names of folders and people, so this removes
    /// them.
    void add(std::string name, Outcome outcome, std::optional<double> took_ms, std::string detail);
    void add(std::string name, std::optional<double> took_ms, Finding finding);

    /// Runs a check and adds its line with the time taken. A check that throws has failed.
    void time(std::string name, const std::function<Finding()>& check);

    const std::vector<CheckResult>& all() const { return m_all; }
    std::size_t count(Outcome outcome) const;

private:
    std::vector<CheckResult> m_all;
};

} // namespace velmo::selftest
