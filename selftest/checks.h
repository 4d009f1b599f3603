#pragma once
#include "selftest/check_list.h"

#include <filesystem>

/// The checks, in the order of the report. Each adds its lines. What they write lies in the folder that they
/// are given, which goes afterwards.
namespace velmo::selftest {

void check_system(CheckList& checks);
void check_storage(const std::filesystem::path& folder, CheckList& checks);
/// What voice notes are made with.
void check_voice_notes(const std::filesystem::path& folder, CheckList& checks);
void check_calls(CheckList& checks);
/// The way to the account server, given by its full address, and what calls need beside it.
void check_network(const std::string& server, CheckList& checks);

} // namespace velmo::selftest
