/*
 * Prints figures as aligned rows and gets them from the system's files about this process or from
 * a list of samples.
 */
#include "app/bench/figures.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <thread>

namespace velmo::bench {

void print(std::string_view what, double value, std::string_view unit, std::string_view goal) {
    fmt::print("{:56}{:>8.{}f} {:10}{}\n", what, value, value < 100 ? 1 : 0, unit, goal);
    std::fflush(stdout);
}

void print_load() {
    double load = 0;
    ::getloadavg(&load, 1);
    print("programs at work", load, fmt::format("on {} processors", std::thread::hardware_concurrency()));
}

namespace {

/// Reads a value from one of the system's files about this process.
double memory_in(const char* file, std::string_view name) {
    // A matching line holds the name, blanks and a number in kB. The conversion skips the blanks
    // and stops at the unit, so 2048 kB gives 2.
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(name))
            return std::stod(line.substr(name.size())) / 1024;
    return 0;
}

} // namespace

double own_memory() { return memory_in("/proc/self/smaps_rollup", "Anonymous:"); }
double whole_memory() { return memory_in("/proc/self/smaps_rollup", "Pss:"); }
double most_memory() { return memory_in("/proc/self/status", "VmHWM:"); }

double percentile(std::vector<double> values, double share) {
    // Takes the nearest rank without interpolating: for 20 values and a share of 0.95, 0.95 * 19 =
    // 18.05 gives index 18, the 19th smallest. The list must not be empty.
    std::ranges::sort(values);
    return values.at(static_cast<std::size_t>(std::round(share * static_cast<double>(values.size() - 1))));
}

} // namespace velmo::bench
