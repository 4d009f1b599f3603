#pragma once
#include "rtc/sound.h"

#include <memory>
#include <span>
#include <vector>

namespace velmo::rtc {

/// Takes out of what a microphone hears whatever the speaker plays, so that people on loudspeakers don't hear
/// themselves, and the noise of the room.
class VoiceCleaner {
public:
    VoiceCleaner();
    ~VoiceCleaner();

    /// A frame in stereo that the speaker is about to play. From another thread than clean().
    void played(std::span<const std::int16_t> samples);
    /// Changes a frame in mono.
    void clean(std::span<std::int16_t> samples);

private:
    struct Processing;
    const std::unique_ptr<Processing> m_processing;
};

/// Brings what a device hears into a call.
class Microphone {
public:
    explicit Microphone(std::shared_ptr<LocalSound> sound);
    ~Microphone();
    Microphone(const Microphone&) = delete;
    Microphone& operator=(const Microphone&) = delete;

    /// Any number of samples in mono, 48,000 a second. From one thread at a time.
    void hear(std::span<const std::int16_t> samples);

private:
    const std::shared_ptr<LocalSound> m_sound;
    const std::shared_ptr<VoiceCleaner> m_cleaner;
    std::vector<std::int16_t> m_frame; ///< as far as it is full
};

} // namespace velmo::rtc
