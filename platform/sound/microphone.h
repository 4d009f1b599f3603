#pragma once
#include "platform/sound/sound_server.h"

namespace velmo {

/// The tone that replaces every microphone and the sound of other programs, for scripts, tests and PCs
/// without sound. In hertz; nothing: use the real devices.
///
/// It can also be turned on with the environment variable VELMO_SYNTHETIC_AUDIO, which may contain the
/// frequency.
std::optional<float> test_tone();
/// Call this before anything listens.
void use_test_tone(float frequency);
inline constexpr float usual_test_tone = 523.25F;

/// Delivers a tone as if a device had recorded it, in real time and in pieces of 10 ms.
std::unique_ptr<Listening> play_tone(float frequency, Listener listener);

/// Records from a microphone or the test tone: see SoundServer::listen. May take several seconds.
std::expected<std::unique_ptr<Listening>, std::string>
listen(const std::optional<std::string>& microphone, Listener listener, const std::stop_token& stop = {});

} // namespace velmo
