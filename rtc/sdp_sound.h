#pragma once
#include <string>
#include <string_view>

/// Changes to what a description (SDP) says of sound, before anybody sees it.
namespace velmo::rtc {

/// Sound is sent in stereo, at a quality for music, and without gaps.
std::string with_stereo(std::string_view sdp);

/// What got lost may be asked for again.
std::string with_repeats(std::string_view sdp);

/// What got lost isn't asked for: the library's receiver of sound has ended the program over that.
std::string without_repeats(std::string_view sdp);

/// Takes from each part of an offer whether it is in stereo. The library doesn't answer that by itself.
std::string with_stereo_as_offered(std::string_view answer, std::string_view offer);

} // namespace velmo::rtc
