#pragma once
#include "platform/sound/sound.h"

#include <chrono>
#include <memory>
#include <string_view>

namespace velmo {

/// The program's own sounds.
enum class OwnSound : std::uint8_t {
    Message,      ///< something new came
    IncomingCall, ///< rings until somebody answers
    Calling,      ///< rings until the other side answers
    Declined,     ///< a call ended, or never began
};

std::string_view name_of(OwnSound sound);
std::chrono::milliseconds length_of(OwnSound sound);

enum class Repeat : std::uint8_t { Once, OverAndOver };

/// Made of a few fading tones while it plays, so that nothing is kept and nothing decoded. It begins and ends
/// in silence: there is no click, also not where a ring begins again.
std::unique_ptr<SoundSource> make_sound(OwnSound sound, Repeat repeat = Repeat::Once);

} // namespace velmo
