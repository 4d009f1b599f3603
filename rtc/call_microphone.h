#pragma once
#include "rtc/sound.h"

#include <memory>
#include <span>
#include <vector>

namespace velmo::rtc {

/// Removes background noise and the speaker's output from a microphone's sound, so that people on
/// loudspeakers don't hear themselves.
class VoiceCleaner {
public:
    VoiceCleaner();
    ~VoiceCleaner();

    /// Takes a stereo frame that the speaker is about to play. Can be called on a different thread than
    /// clean().
    void played(std::span<const std::int16_t> samples);
    /// Cleans a mono frame in place.
    void clean(std::span<std::int16_t> samples);

private:
    struct Processing;
    const std::unique_ptr<Processing> m_processing;
};

/// Sends the sound of a device into a call.
class CallMicrophone {
public:
    explicit CallMicrophone(std::shared_ptr<LocalSound> sound);
    ~CallMicrophone();
    CallMicrophone(const CallMicrophone&) = delete;
    CallMicrophone& operator=(const CallMicrophone&) = delete;

    /// Any number of mono samples at 48,000 per second. Call this on one thread at a time.
    void hear(std::span<const std::int16_t> samples);

private:
    const std::shared_ptr<LocalSound> m_sound;
    const std::shared_ptr<VoiceCleaner> m_cleaner;
    std::vector<std::int16_t> m_frame; ///< the incomplete next frame
};

} // namespace velmo::rtc
