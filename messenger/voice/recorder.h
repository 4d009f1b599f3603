#pragma once
#include "messenger/voice/codec.h"
#include "platform/sound/microphone.h"
#include "rtc/sound.h"

#include <atomic>
#include <mutex>

namespace velmo {

/// Turns sound from the microphone into a voice note.
class VoiceRecorder {
public:
    /// Waits until the microphone is on, for several seconds at most. Uses the system's default microphone if
    /// no name is given or the device isn't there. Errors are meant for users. If the microphone stops by
    /// itself, the callback runs on its thread.
    static std::expected<std::unique_ptr<VoiceRecorder>, std::string>
    start(const std::optional<std::string>& microphone, std::function<void()> stopped,
          const std::stop_token& stop);

    double seconds() const { return static_cast<double>(m_samples) / sound_rate; }
    /// The highest level since the last call.
    float take_level() { return m_level.reset(); }
    bool is_listening() const { return m_listening; }

    /// Waits until the last sound has arrived.
    void stop_listening();
    /// Stops listening and returns the file of the note; nothing if it is too short.
    std::expected<std::optional<Bytes>, std::string> finish();

private:
    explicit VoiceRecorder(std::unique_ptr<AacEncoder> encoder) : m_encoder(std::move(encoder)) {}
    void hear(std::span<const std::int16_t> samples);

    std::atomic<std::uint64_t> m_samples = 0;
    rtc::LevelMeter m_level;
    std::atomic<bool> m_listening = true;

    // Used on the microphone's thread and, after that has ended, by the caller.
    std::unique_ptr<AacEncoder> m_encoder; ///< null once it has finished
    std::vector<Bytes> m_frames;
    std::optional<std::string> m_failure;

    std::mutex m_microphone_lock;
    std::unique_ptr<Listening> m_microphone; ///< declared last, so that it is destroyed first
};

} // namespace velmo
