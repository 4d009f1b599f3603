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
    Ok,   ///< works, or a fact that was read
    Fail, ///< doesn't work, or couldn't be tried
    Skip, ///< doesn't apply on this PC or in this run
};

/// One line of the report.
struct CheckResult {
    std::string name;
    Outcome outcome;
    std::optional<double> took_ms;
    std::string detail; ///< what was found, or why it failed
};

/// What a check found, or why it failed: the detail of its line.
using Finding = std::expected<std::string, std::string>;

/// How long something takes, in milliseconds.
class Stopwatch {
public:
    double ms() const { return std::chrono::duration<double, std::milli>(Clock::now() - m_start).count(); }

private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point m_start = Clock::now();
};

/// The lines of the report, in their order. Belongs to one thread.
class CheckList {
public:
    /// The report leaves the PC, and error texts like to name its folders and people: these are taken out
    /// here.
    void add(std::string name, Outcome outcome, std::optional<double> took_ms, std::string detail);
    void add(std::string name, std::optional<double> took_ms, Finding finding);

    /// Adds the line of a check, with the time that it takes. A check that throws has failed.
    void time(std::string name, const std::function<Finding()>& check);

    const std::vector<CheckResult>& all() const { return m_all; }
    std::size_t count(Outcome outcome) const;

private:
    std::vector<CheckResult> m_all;
};

} // namespace velmo::selftest
