#pragma once
#include <chrono>
#include <expected>
#include <string>
#include <string_view>

/// Tests parts of calls without making one, for reports about a PC.
namespace velmo::rtc {

/// Creates this side's description for a call with one audio and one video track, without calling anybody.
/// Waits at most this long. The error is one line for a report.
std::expected<std::string, std::string> sample_offer(std::chrono::seconds patience);

/// Creates the library that all calls use, including its sound device, unless it exists already. Must not
/// play or record anything.
void prepare_calls();

/// Whether a description offers a codec, given by its name in lower case.
bool offers_codec(std::string_view sdp, std::string_view codec);

/// The number of audio and video sections in a description.
std::size_t media_sections(std::string_view sdp);

} // namespace velmo::rtc
