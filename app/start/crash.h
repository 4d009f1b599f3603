#pragma once
#include <filesystem>
#include <string>
#include <vector>

/// Reports crashes in the log, and in a box for the user.
namespace velmo {

/// Makes every crash, on any thread, write a report to this log and to standard error. Also turns off core
/// files, because memory holds keys and messages.
void report_crashes(const std::filesystem::path& log);

/// Makes a crash also start this command, with the last words as an additional argument.
void tell_of_crashes_by(std::vector<std::string> command);

} // namespace velmo
