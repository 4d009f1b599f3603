#pragma once
#include <filesystem>
#include <string>
#include <vector>

/// What remains of a velmo that failed: a report at the end of its log, and a box that tells the user.
namespace velmo {

/// From now on every crash, on any thread, leaves a report in this log and on standard error. Memory is never
/// written to a core file: it holds keys and messages.
void report_crashes(const std::filesystem::path& log);

/// From now on a crash also starts this program, with the last words as one more argument.
void tell_of_crashes_by(std::vector<std::string> command);

} // namespace velmo
