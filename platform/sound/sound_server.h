#pragma once
#include "platform/sound/sound.h"

#include <chrono>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>

namespace velmo {

/// A sound that plays. It falls silent when this goes.
class Playback {
public:
    enum class State : std::uint8_t { Starting, Playing, Ended, Failed };

    virtual ~Playback() = default;
    /// Ended: also its last sound has been heard. Failed: there is no device to hear it on (any more).
    virtual State state() = 0;
    /// How much of it has been heard.
    virtual std::chrono::duration<double> heard() = 0;
};

/// A microphone that is on. It is off when this goes, and nobody is called any more.
class Listening {
public:
    virtual ~Listening() = default;
};

/// What is done with the sound of a microphone, on a thread of its own.
struct Listener {
    std::function<void(std::span<const std::int16_t> samples)> hear;
    /// Nothing more comes: the microphone was unplugged, or the sound server has ended. Must not wait.
    std::function<void()> end;
};

/// PulseAudio or PipeWire. Each sound and each microphone has a connection of its own, so that nothing is
/// left open when they end, and another server may take the place of one that has gone. From any thread.
class SoundServer {
public:
    virtual ~SoundServer() = default;

    /// Returns at once.
    virtual std::unique_ptr<Playback> play(std::unique_ptr<SoundSource> source) = 0;
    /// Waits for the server, up to 10 seconds, or until it is told to stop. Without the name of a microphone,
    /// or when that one isn't there, it is the system's default one. An error is for people.
    virtual std::expected<std::unique_ptr<Listening>, std::string>
    listen(const std::optional<std::string>& microphone, Listener listener, const std::stop_token& stop) = 0;
};

/// The user's own. Its library is loaded at the first call.
SoundServer& sound_server();

} // namespace velmo
