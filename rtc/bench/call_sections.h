#pragma once
#include "rtc/bench/worker.h"

#include <string>

/// The sections of this benchmark that have a file of their own.
namespace velmo::rtc {

/// How late somebody hears the others, before and while they send a file into a direct call.
void measure_files(const std::string& server);

/// Measures server calls, both the server and its participants, who all join at the same moment.
void measure_server_calls(const Worker& server, const std::string& url);

} // namespace velmo::rtc
