#pragma once
#include <cstdint>
#include <vector>

namespace velmo {

/// Sound as it is everywhere here: one channel, 16 bits.
using Samples = std::vector<std::int16_t>;

/// Of microphones and of velmo's own sounds: samples a second.
inline constexpr int sound_rate = 48'000;

/// Sound that is made, or decoded, while it plays.
class SoundSource {
public:
    virtual ~SoundSource() = default;

    virtual int rate() const { return sound_rate; }
    /// Appends the next piece, of any size. False at the end. It may append nothing and still go on: a source
    /// never keeps whoever plays it for long.
    virtual bool read(Samples& samples) = 0;
};

} // namespace velmo
