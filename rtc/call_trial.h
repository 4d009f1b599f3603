#pragma once
#include <chrono>
#include <expected>
#include <string>
#include <string_view>

/// Parts of a call, tried out without one: for reports about a PC.
namespace velmo::rtc {

/// Describes this side as for a call with one sound and one video, and calls nobody. Waits for that long at
/// most. An error is one line for a report.
std::expected<std::string, std::string> sample_offer(std::chrono::seconds patience);

/// Makes what all calls run on, with its sound card, unless it is there already. Nothing may be heard or
/// recorded by that.
void prepare_calls();

/// Whether a description offers that codec, by its name in lower case.
bool offers_codec(std::string_view sdp, std::string_view codec);

/// How many sounds and videos a description has.
std::size_t media_sections(std::string_view sdp);

} // namespace velmo::rtc
