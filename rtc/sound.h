#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

/// Sound at 48,000 samples per second, in frames of 10 ms. A frame has 480 samples per channel, with the
/// channels interleaved.
namespace velmo::rtc {

inline constexpr int sample_rate = 48'000;
inline constexpr int frame_length = 480;

using StereoFrame = std::array<std::int16_t, std::size_t{2} * frame_length>;

/// The loudness of a frame, from 0 for silence (-60 dB) to 1.
float level_of(std::span<const std::int16_t> samples);

/// The highest level since it was last queried.
class LevelMeter {
public:
    void hear(std::span<const std::int16_t> samples);
    float reset() { return m_highest.exchange(0); }

private:
    std::atomic<float> m_highest = 0;
};

/// Outgoing sound, for as long as a call lasts.
class LocalSound {
public:
    explicit LocalSound(const std::string& label);
    ~LocalSound();
    LocalSound(const LocalSound&) = delete;
    LocalSound& operator=(const LocalSound&) = delete;

    /// Takes a mono or stereo frame. Call this on one thread at a time.
    void push(std::span<const std::int16_t> samples);
    /// While it is off, the others hear silence.
    void set_on(bool on);
    bool is_on() const;
    /// The highest level since the last call.
    float take_level();

    /// For links.
    class Track;
    const Track& track() const { return *m_track; }

private:
    const std::unique_ptr<Track> m_track;
};

/// Plays the sound of all calls.
class Speaker {
public:
    virtual ~Speaker() = default;
    /// Plays a stereo frame and returns when the next one is due; returns false if the device is gone.
    virtual bool play(std::span<const std::int16_t> samples) = 0;
};

/// Takes effect with the next frame. Without a speaker nothing is heard, but everything else continues.
void set_speaker(std::shared_ptr<Speaker> speaker);
/// Removes this speaker, unless another one has replaced it.
void remove_speaker(const std::shared_ptr<Speaker>& speaker);

} // namespace velmo::rtc
