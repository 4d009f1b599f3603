#pragma once
#include "platform/sound/sound_server.h"

namespace velmo {

/// What is heard in the place of every microphone, and of other people's programs: a tone. For scripts, tests
/// and PCs without sound. The frequency is in hertz; none: the real devices.
///
/// VELMO_SYNTHETIC_AUDIO in the environment turns it on too, and may hold the frequency.
std::optional<float> test_tone();
/// To be called before anything listens.
void use_test_tone(float frequency);
inline constexpr float usual_test_tone = 523.25F;

/// A tone that is heard as if a device had brought it, in real time and in pieces of 10 ms.
std::unique_ptr<Listening> play_tone(float frequency, Listener listener);

/// Listens to a microphone or to the test tone: see SoundServer::listen. May wait for some seconds.
std::expected<std::unique_ptr<Listening>, std::string>
listen(const std::optional<std::string>& microphone, Listener listener, const std::stop_token& stop = {});

} // namespace velmo
