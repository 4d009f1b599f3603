#pragma once
#include "core/room.h"
#include "rtc/bench/worker.h"

#include <string>

/// The sections of this benchmark that have a file of their own.
namespace velmo::rtc {

/// How late somebody hears the others, before and while they send a file into a direct call.
void measure_files(const std::string& server);

/// Measures server calls, both the server and its participants, who all join at the same moment.
void measure_server_calls(const Worker& server, const std::string& url);

/// How soon others see a screen, and what sharing it again and again costs.
void measure_sharing(const std::string& url);
/// Three people switch everything on and off every second.
void measure_switching(const Worker& server, const std::string& url, int minutes);

/// Opens a room for a server call without a host.
void open_room(const std::string& url, const Room& room);

} // namespace velmo::rtc
