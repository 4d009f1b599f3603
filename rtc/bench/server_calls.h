#pragma once
#include "rtc/bench/worker.h"

namespace velmo::rtc {

/// Measures server calls, both the server and its participants, who all join at the same moment.
void measure_server_calls(const Worker& server, const std::string& url);

} // namespace velmo::rtc
