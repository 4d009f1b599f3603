#pragma once
#include "messenger/engine/async.h"
#include "platform/sound/call_sound.h"
#include "rtc/microphone.h"
#include "rtc/sound.h"

#include <atomic>
#include <expected>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace velmo::calls {

/// The microphone and the speaker of a call: those that the user chose, or else what the system prefers, or
/// else the first there is. Devices come and go during a call, and are followed.
class Headset : public std::enable_shared_from_this<Headset> {
public:
    struct Choice {
        std::optional<std::string> microphone{};
        std::optional<std::string> speaker{};
    };

    Headset(const asio::any_io_executor& executor, const asio::any_io_executor& workers,
            std::shared_ptr<rtc::LocalSound> voice);
    ~Headset();
    Headset(const Headset&) = delete;
    Headset& operator=(const Headset&) = delete;

    /// Opens a speaker: without one there is no call. An error is for people.
    awaitable<std::expected<void, std::string>> open(Choice choice);
    /// Takes whatever fits the choice now, and no microphone while the user is muted. Gives the devices when
    /// they are others than last time. A call without a microphone goes on: its user is just not heard.
    awaitable<std::optional<SoundDevices>> follow(Choice choice);

    /// The user isn't muted, and still nothing hears them.
    bool lacks_microphone() const { return m_lacks_microphone; }

    /// Waits until there may be something to follow. False once this is closed.
    awaitable<bool> wait();
    void look_again() { m_bell.ring(); }
    /// Lets go of the devices, in the background.
    void close();

private:
    class Voice;
    class Ear;

    void take_speaker(const Choice& choice, const SoundDevices& devices);
    void take_microphone(const Choice& choice, const SoundDevices& devices);

    const asio::strand<asio::any_io_executor> m_turns;
    const std::shared_ptr<rtc::LocalSound> m_voice;
    std::stop_source m_closed;
    Bell m_bell;
    std::atomic<bool> m_lacks_microphone = false;

    // On the strand:
    std::optional<SoundDevices> m_devices; ///< as last told
    std::shared_ptr<Ear> m_ear;
    std::unique_ptr<Voice> m_mouth;
    std::string m_log_of_speaker, m_log_of_microphone; ///< their last lines there
};

/// Which device to take; none when there is none.
std::optional<std::string> pick_device(const std::optional<std::string>& chosen,
                                       const std::optional<std::string>& preferred,
                                       const std::vector<SoundDevice>& devices);

} // namespace velmo::calls
