#pragma once
#include "selftest/check_list.h"

#include <filesystem>

/// Tries out what velmo needs from this PC and from the way to its server, with the code that velmo itself
/// uses. No microphone, camera or speaker is turned on, and no account is touched.
namespace velmo::selftest {

struct SelfTestReport {
    CheckList checks{};
    std::string when{};   ///< the end of the run, in UTC
    std::string engine{}; ///< the version of the checks
};

/// Runs every check, whatever the others find. Blocks for some seconds; longer where something hangs, or
/// while the user is asked to unlock the keyring. What the checks write lies in a new folder in `temp_root`,
/// and goes.
SelfTestReport run(const std::filesystem::path& temp_root, const std::string& server);

/// Removes what a run that is still under way has written, for a program that ends now.
void clean_up();

/// The first line of every report: which velmo this is.
std::string headline();

/// What the user reads and sends.
std::string text_of(const SelfTestReport& report);

struct SelfTestSummary {
    std::string text;
    std::expected<std::filesystem::path, std::string> written; ///< the report's file, or why there is none
    std::size_t failures = 0;
    std::size_t checks = 0;
};

/// Runs the self-test and keeps its report in the data folder, as velmo-selftest.txt.
SelfTestSummary worker(const std::string& server, const std::filesystem::path& data_folder);

/// What to show when there is no summary.
SelfTestSummary stopped();

} // namespace velmo::selftest
