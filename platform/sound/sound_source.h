#pragma once
#include <cstdint>
#include <vector>

namespace velmo {

/// Sound as it is used everywhere here: one channel, 16 bits.
using Samples = std::vector<std::int16_t>;

/// Samples per second, for microphones and velmo's own sounds.
inline constexpr int sound_rate = 48'000;

/// Sound that is generated or decoded while it plays.
class SoundSource {
public:
    virtual ~SoundSource() = default;

    virtual int rate() const { return sound_rate; }
    /// Appends the next piece, of any size, and returns false at the end. It may append nothing and still
    /// continue later: a source never holds up the player for long.
    virtual bool read(Samples& samples) = 0;
};

} // namespace velmo
