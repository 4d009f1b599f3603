#pragma once
#include <string>

/// The sections of this benchmark, each in a file of its own.
namespace velmo::bench {

/// Measures two people writing in the same long note.
void measure_notes(const std::string& server);

} // namespace velmo::bench
