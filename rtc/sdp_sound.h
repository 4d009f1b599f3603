#pragma once
#include <string>
#include <string_view>

/// Changes to what a description (SDP) says of sound, before anybody sees it.
namespace velmo::rtc {

/// Requests stereo sound in music quality without gaps.
std::string with_stereo(std::string_view sdp);

/// Allows lost packets to be requested again.
std::string with_repeats(std::string_view sdp);

/// Prevents lost packets from being requested again, because that has made the library's audio receiver end
/// the program.
std::string without_repeats(std::string_view sdp);

/// Copies from each part of an offer whether it is in stereo. The library doesn't do that by itself.
std::string with_stereo_as_offered(std::string_view answer, std::string_view offer);

} // namespace velmo::rtc
