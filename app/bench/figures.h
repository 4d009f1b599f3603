#pragma once
#include <string_view>
#include <vector>

namespace velmo::bench {

/// Prints a figure, and beside it what it should be, if anything.
void print(std::string_view what, double value, std::string_view unit, std::string_view goal = {});

/// How busy the machine is: that slows everything down.
void print_load();

// Of this process, in megabytes:

/// What it has for itself, whatever runs beside it.
double own_memory();
/// With its share of what other programs use too.
double whole_memory();
/// The most that it ever had, with all that other programs use too.
double most_memory();

/// The value that this share of them doesn't exceed.
double percentile(std::vector<double> values, double share);
inline double median(std::vector<double> values) { return percentile(std::move(values), 0.5); }

} // namespace velmo::bench
