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

double own_memory() {
    std::ifstream lines("/proc/self/smaps_rollup");
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with("Anonymous:"))
            return std::stod(line.substr(10)) / 1024;
    return 0;
}

double percentile(std::vector<double> values, double share) {
    std::ranges::sort(values);
    return values.at(static_cast<std::size_t>(std::round(share * static_cast<double>(values.size() - 1))));
}

} // namespace velmo::bench
