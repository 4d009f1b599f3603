#pragma once
#include <string>

namespace velmo::rtc {

/// How late somebody hears the others, before and while they send a file into a direct call.
void measure_files(const std::string& server);

} // namespace velmo::rtc
