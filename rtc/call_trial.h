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

/// What WebRTC's sound card does right after it was opened: nothing, or something is wrong.
struct SoundCardState {
    bool recording = false;
    bool playing = false;
    bool cancels_echo = false;
};
/// Opens it and lets it go again.
std::expected<SoundCardState, std::string> try_sound_card();

/// Whether a description offers that codec, by its name in lower case.
bool offers_codec(std::string_view sdp, std::string_view codec);

/// How many sounds and videos a description has.
std::size_t media_sections(std::string_view sdp);

} // namespace velmo::rtc
