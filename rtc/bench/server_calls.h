#pragma once
#include "rtc/bench/worker.h"

namespace velmo::rtc {

/// What calls over a server take, it and its guests: all of them come at the same moment.
void measure_server_calls(const Worker& server, const std::string& url);

} // namespace velmo::rtc
