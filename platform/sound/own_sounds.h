#pragma once
#include "platform/sound/sound_source.h"

#include <chrono>
#include <memory>
#include <string_view>

namespace velmo {

/// velmo's own sounds.
enum class OwnSound : std::uint8_t {
    Message,      ///< something new arrived
    IncomingCall, ///< rings until somebody answers
    Calling,      ///< rings until the other side answers
    Declined,     ///< a call ended or never started
};

std::string_view name_of(OwnSound sound);
std::chrono::milliseconds length_of(OwnSound sound);

enum class Repeat : std::uint8_t { Once, OverAndOver };

/// Generates the sound from a few fading tones while it plays, so that nothing needs to be stored or decoded.
/// It starts and ends in silence, so there are no clicks, not even where a ringtone repeats.
std::unique_ptr<SoundSource> make_sound(OwnSound sound, Repeat repeat = Repeat::Once);

} // namespace velmo
