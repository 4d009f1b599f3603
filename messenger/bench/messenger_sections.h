#pragma once
#include <filesystem>
#include <string>

/// The sections of this benchmark that have a file of their own.
namespace velmo::bench {

/// Measures how long a file takes from one person to another on each route, and how much memory both programs
/// use.
void measure_files(const std::string& server);
/// Runs the other person, in a separate process, who reports when each file has arrived and been saved.
void receive_files(const std::filesystem::path& folder, const std::string& server);

/// Measures a group whose members have talked for years, and one that somebody joins late.
void measure_groups(const std::filesystem::path& folder);

/// Measures two people writing in the same long note.
void measure_notes(const std::string& server);
/// Measures taking in copies of a note that somebody made to be slow.
void measure_merging();

} // namespace velmo::bench
