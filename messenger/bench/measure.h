/*
 * Times work with a steady clock and prints one aligned line for each result, flushed at once so
 * that a long run shows its progress. wait_until polls without a time limit.
 */
#pragma once
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <string_view>
#include <thread>
#include <vector>

namespace velmo::bench {

using Clock = std::chrono::steady_clock;

inline double milliseconds_since(Clock::time_point start) {
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

inline void wait_until(auto condition) {
    while (!condition())
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

// Values below 100 get two decimals: 99.5 is printed as 99.50, but 250.4 as 250.
inline void print(std::string_view what, double value, std::string_view unit) {
    fmt::print("{:52}{:>10.{}f} {}\n", what, value, value < 100 ? 2 : 0, unit);
    std::fflush(stdout);
}

/// Prints how long the work takes the first time, and typically after that. The time for tidying up isn't
/// counted.
template <class Work, class TidyUp = void (*)()>
void measure(std::string_view what, Work work, TidyUp tidy_up = [] {}) {
    std::vector<double> times;
    for (int round = 0; round < 21; ++round) {
        const auto start = Clock::now();
        work();
        times.push_back(milliseconds_since(start));
        tidy_up();
    }
    // Leaves the first time at index 0 and orders only the other 20: index 11 then holds the 11th
    // smallest of them, the upper of the two middle ones.
    std::ranges::nth_element(times.begin() + 1, times.begin() + 11, times.end());
    fmt::print("{:52}{:>10.2f} ms, then {:.2f} ms\n", what, times.front(), times[11]);
    std::fflush(stdout);
}

} // namespace velmo::bench
