#pragma once
#include "platform/sound/sound_server.h"

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

/// What calls need from the sound server in addition to a microphone.
namespace velmo {

/// The sample format of a device.
struct SoundFormat {
    std::uint32_t rate = 0; ///< samples per second
    unsigned channels = 0;
    unsigned bits = 0;
    bool is_float = false;
    bool operator==(const SoundFormat&) const = default;
};

struct SoundDevice {
    std::string id;
    std::string name;
    SoundFormat format{};
    bool operator==(const SoundDevice&) const = default;
};

/// The devices that people can listen to or speak into.
struct SoundDevices {
    std::vector<SoundDevice> microphones;
    std::vector<SoundDevice> speakers;
    std::optional<std::string> microphone; ///< the system's default devices
    std::optional<std::string> speaker;
    std::string server{}; ///< the sound server's name and version
    bool operator==(const SoundDevices&) const = default;
};

/// A program that is playing sound, or about to.
struct SoundProgram {
    std::uint32_t process = 0;
    std::string name;
    std::string icon; ///< an icon name of this desktop; may be empty
    bool playing = false;
    bool operator==(const SoundProgram&) const = default;
};

/// An open speaker. It falls silent when destroyed.
class OpenSpeaker {
public:
    virtual ~OpenSpeaker() = default;
    /// Plays 10 ms of stereo sound and returns when the next piece is due. Returns false if the device is
    /// gone. If a device hangs, the piece is dropped.
    virtual bool play(std::span<const std::int16_t> samples) = 0;
    virtual bool is_gone() const = 0;
};

/// Each of these calls waits for the server, at most 10 seconds or until told to stop. Errors are meant for
/// users.
class CallSound {
public:
    virtual ~CallSound() = default;

    virtual std::expected<SoundDevices, std::string> devices(const std::stop_token& stop) = 0;
    /// Opens the system's default speaker if no id is given or the device isn't there.
    virtual std::expected<std::unique_ptr<OpenSpeaker>, std::string>
    open_speaker(const std::optional<std::string>& id, const std::stop_token& stop) = 0;

    /// Whether this program is playing or recording, or about to.
    virtual std::expected<bool, std::string> is_in_use(const std::stop_token& stop) = 0;

    /// Doesn't include this program.
    virtual std::expected<std::vector<SoundProgram>, std::string> programs(const std::stop_token& stop) = 0;
    /// Records what programs play, in stereo and in pieces of 10 ms: all whose process is wanted, including
    /// those that start later. Silence counts as sound.
    virtual std::expected<std::unique_ptr<Listening>, std::string>
    overhear(std::function<bool(std::uint32_t process)> is_wanted, Listener listener,
             const std::stop_token& stop) = 0;
};

/// The one for the user's sound server. Its library is loaded on the first call.
CallSound& call_sound();

} // namespace velmo
