#pragma once
#include "messenger/call_media.h"
#include "messenger/calls/headset.h"
#include "messenger/engine/async.h"
#include "rtc/ongoing_call.h"

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace velmo::calls {

/// What the user may send in addition to their voice, and may lose during the call.
enum class Medium : std::uint8_t { Camera, Screen, Sound };

/// What the user sends into a call, and the devices it comes from. Those may respond slowly or hang, so each
/// kind of device has its own strand among the workers, where its requests run one after the other.
class OwnMedia : public std::enable_shared_from_this<OwnMedia> {
public:
    OwnMedia(const asio::any_io_executor& executor, const asio::any_io_executor& workers);
    OwnMedia(const OwnMedia&) = delete;
    OwnMedia& operator=(const OwnMedia&) = delete;

    const rtc::CallMedia tracks{};
    const std::shared_ptr<Headset> headset;

    /// Releases all devices in the background.
    void close();

    /// Plays a tone in place of a microphone until this object is closed.
    void play_test_tone(float frequency);

    awaitable<Result<>> start_camera(std::optional<std::string> id);
    /// Returns false if the user cancelled the desktop's dialog; then nothing changes.
    awaitable<Result<bool>> start_screen(std::string source, ScreenQuality quality);
    /// Shares what the chosen processes play.
    awaitable<Result<>> start_sound(std::function<bool(std::uint32_t process)> is_wanted);
    awaitable<void> stop(Medium medium);

    std::shared_ptr<rtc::LocalSound> shared_sound() const;

    bool is_on(Medium medium) const;
    /// Why something that is switched on isn't delivering anything any more.
    std::optional<std::string> why_lost(Medium medium) const;

private:
    using Strand = asio::strand<asio::any_io_executor>;
    const Strand& strand_of(Medium medium) const;
    void stop_now(Medium medium);
    Result<> stop_if_closed(Medium medium);

    const Strand m_camera_turns, m_screen_turns, m_sound_turns;
    std::stop_source m_closed; ///< ends all waiting for devices
    // Only accessed on the strand for sound:
    std::unique_ptr<Listening> m_tone;
    std::unique_ptr<Listening> m_shared; ///< delivers the shared sound

    mutable std::mutex m_lock;
    std::shared_ptr<rtc::LocalSound> m_shared_sound; ///< protected by the lock
    std::atomic<bool> m_sound_is_lost = false;
};

} // namespace velmo::calls
