/*
 * Synthesizes each sound from a small table of tones, sample by sample, while its source is being
 * read. A TuneSource walks through one tune in blocks of 10 ms and adds up, for each sample, what
 * every tone contributes at that moment. Its position is the only state that changes, so any
 * number of sources can share the constant tables.
 */
#include "platform/sound/own_sounds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <span>

namespace velmo {
namespace {

/// A tone like that of a struck wooden bar: it starts immediately and fades quickly.
struct Tone {
    double start; ///< in seconds
    double length;
    double frequency; ///< in hertz
    double loudness;  ///< 0 to 1
};

struct Tune {
    std::string_view name;
    // Has to reach past the end of the last tone, or that tone is cut off: in the message, it ends
    // at 0.1 + 0.54 = 0.64 s.
    std::chrono::milliseconds length;
    std::span<const Tone> tones;
};

constexpr Tone message[] = {{0, 0.5, 783.99, 0.24}, {0.1, 0.54, 1046.5, 0.28}};

constexpr Tone incoming_call[] = {
    {0, 1.1, 523.25, 0.26},   {0.22, 1.1, 659.26, 0.26}, {0.44, 1.1, 783.99, 0.26}, {0.66, 1.5, 1046.5, 0.3},
    {2.3, 1.1, 523.25, 0.26}, {2.52, 1.1, 659.26, 0.26}, {2.74, 1.1, 880, 0.26},    {2.96, 1.5, 1046.5, 0.3},
    {4.6, 1.1, 587.33, 0.26}, {4.82, 1.1, 659.26, 0.26}, {5.04, 1.6, 783.99, 0.28},
};

/// Two soft tones together, eight times, with long pauses in between.
constexpr auto calling = [] {
    std::array<Tone, 16> tones{};
    // The index advances by 2, so the pairs start 2 * 1.525 = 3.05 s apart. The last one starts at
    // 21.35 s and ends at 22.55 s, which leaves the usual pause of 1.85 s before the tune repeats
    // at 24.4 s.
    for (std::size_t i = 0; i < tones.size(); i += 2) {
        const double start = 1.525 * static_cast<double>(i);
        tones[i] = {start, 1.2, 392, 0.16};
        tones[i + 1] = {start, 1.2, 493.88, 0.12};
    }
    return tones;
}();

constexpr Tone declined[] = {{0, 0.7, 659.26, 0.24}, {0.2, 0.7, 523.25, 0.24}, {0.4, 0.88, 392, 0.26}};

/// In the order of OwnSound.
constexpr Tune tunes[] = {
    {"message", std::chrono::milliseconds(650), message},
    {"incoming call", std::chrono::milliseconds(6900), incoming_call},
    {"calling", std::chrono::milliseconds(24400), calling},
    {"declined", std::chrono::milliseconds(1300), declined},
};

const Tune& tune_of(OwnSound sound) { return tunes[static_cast<std::size_t>(sound)]; }

/// Rises smoothly from 0 to 1.
double ramp(double position) { return 0.5 - 0.5 * std::cos(std::numbers::pi * std::clamp(position, 0., 1.)); }

double value_of(const Tone& tone, double time) {
    time -= tone.start;
    if (time <= 0 || time >= tone.length)
        return 0;
    const double turn = 2 * std::numbers::pi * tone.frequency * time;
    const double fading = std::exp(-4 * time / tone.length);
    // The overtones are multiplied by the fading here and once more below, so they vanish faster
    // than the fundamental.
    const double color =
        std::sin(turn) + 0.25 * fading * std::sin(2 * turn) + 0.1 * fading * std::sin(4 * turn);
    // The exponential fading still leaves about 2 % at the end, hence the second ramp, which
    // brings the last 80 ms down to 0.
    return tone.loudness * color * fading * ramp(time / 0.006) * ramp((tone.length - time) / 0.08);
}

class TuneSource final : public SoundSource {
public:
    TuneSource(const Tune& tune, Repeat repeat)
        : m_tune(&tune), m_repeat(repeat), m_length(tune.length.count() * sound_rate / 1000) {}

    bool read(Samples& samples) override {
        // The end is noticed only between blocks, so the length of a tune must be a multiple of 10
        // ms. Otherwise the position would wrap within a block and the tune would start over.
        if (m_position == m_length && m_repeat == Repeat::Once)
            return false;
        for (int i = 0; i < sound_rate / 100; ++i) {
            // Wraps before a sample and not after it, so that the position can rest at m_length
            // for the check above.
            m_position %= m_length;
            samples.push_back(next());
        }
        return true;
    }

private:
    std::int16_t next() {
        const double time = static_cast<double>(m_position++) / sound_rate;
        double value = 0;
        for (const Tone& tone : m_tune->tones)
            value += value_of(tone, time);
        // Overlapping tones may exceed 1 together, and converting a value out of range would be
        // undefined.
        return static_cast<std::int16_t>(std::clamp(value, -1., 1.) * 32767);
    }

    const Tune* m_tune;
    const Repeat m_repeat;
    const std::int64_t m_length;
    std::int64_t m_position = 0;
};

} // namespace

std::string_view name_of(OwnSound sound) { return tune_of(sound).name; }

std::chrono::milliseconds length_of(OwnSound sound) { return tune_of(sound).length; }

std::unique_ptr<SoundSource> make_sound(OwnSound sound, Repeat repeat) {
    return std::make_unique<TuneSource>(tune_of(sound), repeat);
}

} // namespace velmo
