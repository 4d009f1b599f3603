#pragma once
#include "messenger/engine/async.h"
#include "platform/sound/call_sound.h"
#include "rtc/call_microphone.h"
#include "rtc/sound.h"

#include <atomic>
#include <expected>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace velmo::calls {

/// The microphone and speaker of a call: those that the user chose, otherwise the system's default, otherwise
/// the first available. Follows devices that are plugged in or unplugged during the call.
class Headset : public std::enable_shared_from_this<Headset> {
public:
    struct Choice {
        std::optional<std::string> microphone{};
        std::optional<std::string> speaker{};
    };

    Headset(const asio::any_io_executor& executor, const asio::any_io_executor& workers,
            std::shared_ptr<rtc::LocalSound> track);
    ~Headset();
    Headset(const Headset&) = delete;
    Headset& operator=(const Headset&) = delete;

    /// Opens a speaker, without which there can't be a call. Errors are meant for users.
    awaitable<std::expected<void, std::string>> open(Choice choice);
    /// Switches to whatever matches the choice now, without any microphone while the user is muted. Returns
    /// the devices if they have changed since last time. A call without a microphone continues; the user just
    /// can't be heard.
    awaitable<std::optional<SoundDevices>> follow(Choice choice);

    /// The user isn't muted, and still nothing hears them.
    bool lacks_microphone() const { return m_lacks_microphone; }

    /// Waits until there may be a change to follow. Returns false once this object is closed.
    awaitable<bool> wait();
    void look_again() { m_bell.ring(); }
    /// Releases the devices in the background.
    void close();

private:
    class Input;
    class Output;

    void take_speaker(const Choice& choice, const SoundDevices& devices);
    void take_microphone(const Choice& choice, const SoundDevices& devices);

    const asio::strand<asio::any_io_executor> m_turns;
    const std::shared_ptr<rtc::LocalSound> m_track;
    std::stop_source m_closed;
    Bell m_bell;
    std::atomic<bool> m_lacks_microphone = false;

    // Only accessed on the strand:
    std::optional<SoundDevices> m_devices; ///< as last reported
    std::shared_ptr<Output> m_speaker;
    std::unique_ptr<Input> m_microphone;
    std::string m_log_of_speaker, m_log_of_microphone; ///< the last line about each of them in the log
};

/// The device to use; nothing if there is none.
std::optional<std::string> pick_device(const std::optional<std::string>& chosen,
                                       const std::optional<std::string>& preferred,
                                       const std::vector<SoundDevice>& devices);

} // namespace velmo::calls
