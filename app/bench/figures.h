#pragma once
#include <string_view>
#include <vector>

namespace velmo::bench {

/// Prints a measured value and, if there is one, the target next to it.
void print(std::string_view what, double value, std::string_view unit, std::string_view goal = {});

/// Prints how busy the machine is, since that slows everything down.
void print_load();

// The memory of this process, in megabytes:

/// Only what it doesn't share with other programs.
double own_memory();
/// Including its proportional share of what other programs use too.
double whole_memory();
/// The highest value so far, including everything that other programs use too.
double most_memory();

/// The value that this share of all values doesn't exceed.
double percentile(std::vector<double> values, double share);
inline double median(std::vector<double> values) { return percentile(std::move(values), 0.5); }

} // namespace velmo::bench
