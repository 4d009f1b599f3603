#pragma once
#include "platform/sound/sound_source.h"

#include <chrono>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>

namespace velmo {

/// A playing sound. It falls silent when destroyed.
class Playback {
public:
    enum class State : std::uint8_t { Starting, Playing, Ended, Failed };

    virtual ~Playback() = default;
    /// Ended: everything has been heard. Failed: there is no device to play it on, or not any more.
    virtual State state() = 0;
    /// How much of it has been heard.
    virtual std::chrono::duration<double> heard() = 0;
};

/// A microphone in use. Destroying this turns it off, and the listener isn't called any more.
class Listening {
public:
    virtual ~Listening() = default;
};

/// Receives the sound of a microphone on a separate thread.
struct Listener {
    std::function<void(std::span<const std::int16_t> samples)> hear;
    /// Called when no more sound will come, because the microphone was unplugged or the sound server ended.
    /// Must not block.
    std::function<void()> end;
};

/// PulseAudio or PipeWire. Each sound and each microphone uses its own connection, so that nothing stays open
/// afterwards and a restarted server can take over. Can be used from any thread.
class SoundServer {
public:
    virtual ~SoundServer() = default;

    /// Returns at once.
    virtual std::unique_ptr<Playback> play(std::unique_ptr<SoundSource> source) = 0;
    /// Waits for the server, at most 10 seconds or until told to stop. Uses the system's default microphone
    /// if no name is given or the device isn't there. Errors are meant for users.
    virtual std::expected<std::unique_ptr<Listening>, std::string>
    listen(const std::optional<std::string>& microphone, Listener listener, const std::stop_token& stop) = 0;
};

/// The user's sound server. Its library is loaded on the first call.
SoundServer& sound_server();

} // namespace velmo
