#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

/// Sound on its way: 48,000 samples a second, in frames of 10 ms. A frame has 480 samples for each channel,
/// those of one moment side by side.
namespace velmo::rtc {

inline constexpr int sample_rate = 48'000;
inline constexpr int frame_length = 480;

using StereoFrame = std::array<std::int16_t, std::size_t{2} * frame_length>;

/// How loud a frame is, from 0 for silence (-60 dB) to 1.
float level_of(std::span<const std::int16_t> samples);

/// The highest level since somebody last asked.
class LevelMeter {
public:
    void hear(std::span<const std::int16_t> samples);
    float take() { return m_highest.exchange(0); }

private:
    std::atomic<float> m_highest = 0;
};

/// Sound that goes out, for as long as a call lasts.
class LocalSound {
public:
    explicit LocalSound(const std::string& label);
    ~LocalSound();
    LocalSound(const LocalSound&) = delete;
    LocalSound& operator=(const LocalSound&) = delete;

    /// One frame, in mono or stereo. From one thread at a time.
    void push(std::span<const std::int16_t> samples);
    /// While it is off, the others hear silence.
    void set_on(bool on);
    bool is_on() const;
    /// The highest level since this was last asked.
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
    /// Plays a frame in stereo. Returns when the next one is wanted; false when the device is gone.
    virtual bool play(std::span<const std::int16_t> samples) = 0;
};

/// From the next frame on. Without one nothing is heard, and everything else goes on.
void set_speaker(std::shared_ptr<Speaker> speaker);
/// Takes it away, unless another one has followed it.
void remove_speaker(const std::shared_ptr<Speaker>& speaker);

} // namespace velmo::rtc
