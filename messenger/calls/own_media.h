#pragma once
#include "messenger/call_media.h"
#include "messenger/engine/async.h"
#include "platform/sound/sound_server.h"
#include "rtc/microphone.h"
#include "rtc/ongoing_call.h"

#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace velmo::calls {

/// What the user may send beside their voice, and may lose during the call.
enum class Medium : std::uint8_t { Camera, Screen, Sound };

/// What the user sends into a call, and the devices that it comes from. Those can take long to answer, or
/// hang: each kind of them has a strand of its own among the workers, where it is asked one thing after the
/// other.
class OwnMedia : public std::enable_shared_from_this<OwnMedia> {
public:
    explicit OwnMedia(const asio::any_io_executor& workers);
    OwnMedia(const OwnMedia&) = delete;
    OwnMedia& operator=(const OwnMedia&) = delete;

    const rtc::CallMedia tracks{};

    /// Lets go of every device, in the background.
    void close();

    /// A call without a microphone goes on: its user is just not heard.
    void start_microphone();

    awaitable<Result<>> start_camera();
    awaitable<Result<>> start_screen(std::string source, ScreenQuality quality);
    awaitable<Result<>> start_sound();
    awaitable<void> stop(Medium medium);

    std::shared_ptr<rtc::LocalSound> shared_sound() const;

    bool is_on(Medium medium) const;
    /// Why nothing comes any more from something that is on.
    std::optional<std::string> why_lost(Medium medium) const;

private:
    using Strand = asio::strand<asio::any_io_executor>;
    const Strand& strand_of(Medium medium) const;
    void stop_now(Medium medium);

    /// A microphone that is on. The device ends first.
    struct Heard {
        std::unique_ptr<rtc::Microphone> cleaner{};
        std::unique_ptr<Listening> device{};
    };

    const Strand m_microphone_turns, m_camera_turns, m_screen_turns, m_sound_turns;
    std::stop_source m_closed; ///< ends whatever still waits for a device
    // Each on its own strand:
    Heard m_microphone;
    std::unique_ptr<Listening> m_shared; ///< what brings the shared sound

    mutable std::mutex m_lock;
    std::shared_ptr<rtc::LocalSound> m_shared_sound; ///< behind the lock
};

} // namespace velmo::calls
