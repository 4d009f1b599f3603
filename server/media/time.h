#pragma once
#include <chrono>

namespace velmo::forwarding {

using Clock = std::chrono::steady_clock;
using Time = Clock::time_point;
using namespace std::chrono_literals;

} // namespace velmo::forwarding
