#pragma once
#include "messenger/voice/codec.h"
#include "platform/sound/microphone.h"
#include "rtc/sound.h"

#include <atomic>
#include <mutex>

namespace velmo {

/// Sound on its way from the microphone into a voice note.
class VoiceRecorder {
public:
    /// Waits until that microphone is on, for some seconds at most. Without its name, or when it isn't there,
    /// it is the system's default one. An error is for people. When the microphone stops by itself, its
    /// thread says so.
    static std::expected<std::unique_ptr<VoiceRecorder>, std::string>
    start(const std::optional<std::string>& microphone, std::function<void()> stopped,
          const std::stop_token& stop);

    double seconds() const { return static_cast<double>(m_samples) / sound_rate; }
    /// The highest since this was last asked.
    float take_level() { return m_level.take(); }
    bool is_listening() const { return m_listening; }

    /// Waits until the last sound has arrived.
    void stop_listening();
    /// Stops listening and gives the note's file; none when it is too short to be one.
    std::expected<std::optional<Bytes>, std::string> finish();

private:
    explicit VoiceRecorder(std::unique_ptr<AacEncoder> encoder) : m_encoder(std::move(encoder)) {}
    void hear(std::span<const std::int16_t> samples);

    std::atomic<std::uint64_t> m_samples = 0;
    rtc::LevelMeter m_level;
    std::atomic<bool> m_listening = true;

    // The encoder's side: on the microphone's thread, and after it.
    std::unique_ptr<AacEncoder> m_encoder; ///< null when it is through
    std::vector<Bytes> m_frames;
    std::optional<std::string> m_failure;

    std::mutex m_microphone_lock;
    std::unique_ptr<Listening> m_microphone; ///< the first to go
};

} // namespace velmo
