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

/// What calls need of the sound server beyond a microphone.
namespace velmo {

/// How a device takes or gives its samples.
struct SoundFormat {
    std::uint32_t rate = 0; ///< a second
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

/// Those that people can hear or speak into.
struct SoundDevices {
    std::vector<SoundDevice> microphones;
    std::vector<SoundDevice> speakers;
    std::optional<std::string> microphone; ///< the system's choice among them
    std::optional<std::string> speaker;
    std::string server{}; ///< its name and version
    bool operator==(const SoundDevices&) const = default;
};

/// A program that plays, or is about to.
struct SoundProgram {
    std::uint32_t process = 0;
    std::string name;
    std::string icon; ///< by its name on this desktop; may be empty
    bool playing = false;
    bool operator==(const SoundProgram&) const = default;
};

/// A speaker that is open. It falls silent when this goes.
class OpenSpeaker {
public:
    virtual ~OpenSpeaker() = default;
    /// Plays 10 ms in stereo, and returns when the next ones are wanted. False when the device is gone. One
    /// that hangs misses them.
    virtual bool play(std::span<const std::int16_t> samples) = 0;
    virtual bool is_gone() const = 0;
};

/// Everything here waits for the server, up to 10 seconds or until it is told to stop. Errors are for people.
class CallSound {
public:
    virtual ~CallSound() = default;

    virtual std::expected<SoundDevices, std::string> devices(const std::stop_token& stop) = 0;
    /// Without an id, or when that one isn't there, it is the system's choice.
    virtual std::expected<std::unique_ptr<OpenSpeaker>, std::string>
    open_speaker(const std::optional<std::string>& id, const std::stop_token& stop) = 0;

    /// Whether this program itself plays, records or is about to.
    virtual std::expected<bool, std::string> is_in_use(const std::stop_token& stop) = 0;

    /// Never this program itself.
    virtual std::expected<std::vector<SoundProgram>, std::string> programs(const std::stop_token& stop) = 0;
    /// Hears what programs play, in stereo and in pieces of 10 ms: each whose process is wanted, also those
    /// that begin later. Silence counts as sound.
    virtual std::expected<std::unique_ptr<Listening>, std::string>
    overhear(std::function<bool(std::uint32_t process)> is_wanted, Listener listener,
             const std::stop_token& stop) = 0;
};

/// The user's own. Its library is loaded at the first call.
CallSound& call_sound();

} // namespace velmo
