#pragma once
#include "selftest/check_list.h"

#include <filesystem>

/// Tests whether this PC and the connection to the server can do what velmo needs, using velmo's own code. No
/// microphone, camera or speaker is turned on, and no account is touched.
namespace velmo::selftest {

struct SelfTestReport {
    CheckList checks{};
    std::string when{};   ///< the end of the run, in UTC
    std::string engine{}; ///< the version of the checks
};

/// Runs every check, whatever the others find. Blocks for several seconds; longer if something hangs or the
/// user has to unlock the keyring. The checks write to a new folder in `temp_root`, which is deleted
/// afterwards.
SelfTestReport run(const std::filesystem::path& temp_root, const std::string& server);

/// Deletes the files of a run that is still going on, for a program that is about to end.
void clean_up();

/// The first line of every report, which identifies this build of velmo.
std::string headline();

/// The report as the user reads and sends it.
std::string text_of(const SelfTestReport& report);

struct SelfTestSummary {
    std::string text;
    /// The file of the report, or why it couldn't be written.
    std::expected<std::filesystem::path, std::string> written;
    std::size_t failures = 0;
    std::size_t checks = 0;
};

/// Runs the self-test and saves its report in the data folder as velmo-selftest.txt.
SelfTestSummary worker(const std::string& server, const std::filesystem::path& data_folder);

/// What to show if there is no summary.
SelfTestSummary stopped();

} // namespace velmo::selftest
