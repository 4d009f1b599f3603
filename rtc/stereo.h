#pragma once
#include <string>
#include <string_view>

namespace velmo::rtc {

/// Changes a description (SDP) so that its sound is sent in stereo, at a quality for music, and without gaps.
std::string with_stereo(std::string_view sdp);

} // namespace velmo::rtc
