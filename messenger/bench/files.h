#pragma once
#include <filesystem>
#include <string>

namespace velmo::bench {

/// How long one person's file takes to another, by each road, and what it takes of both programs' memory.
void measure_files(const std::string& server);

/// The other person, in a process of their own: they tell when each file is here and saved.
void receive_files(const std::filesystem::path& folder, const std::string& server);

} // namespace velmo::bench
