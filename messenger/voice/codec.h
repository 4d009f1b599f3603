#pragma once
#include "core/bytes.h"
#include "platform/sound/sound_source.h"

#include <expected>
#include <memory>
#include <span>
#include <string>
#include <vector>

/// The part of voice notes that uses FFmpeg. It is a separate module that is loaded with the first recording,
/// or when the first note is played.
namespace velmo {

/// Encodes sound as AAC frames. Errors are meant for users, and end the encoding.
class AacEncoder {
public:
    virtual ~AacEncoder() = default;

    /// Appends the frames that are complete, possibly none.
    virtual std::expected<void, std::string> encode(std::span<const std::int16_t> samples,
                                                    std::vector<Bytes>& frames) = 0;
    /// Appends the last frames, since some sound is held back until then.
    virtual std::expected<void, std::string> finish(std::vector<Bytes>& frames) = 0;
};

/// The sound in an untrusted file. It is decoded while being read; only the file itself is kept in memory.
class SoundFile : public SoundSource {
public:
    /// In seconds, as stated in the file.
    virtual double length() const = 0;
    /// Continues from this position, or from the closest possible one before it.
    virtual void seek(double seconds) = 0;
};

class VoiceCodec {
public:
    virtual ~VoiceCodec() = default;

    virtual std::expected<std::unique_ptr<AacEncoder>, std::string> make_encoder() = 0;
    /// Returns null if the file contains no sound that can be played. Can take several seconds.
    virtual std::unique_ptr<SoundFile> open(Bytes file) = 0;
};

/// Returns null if the module can't be loaded. Takes a tenth of a second the first time.
VoiceCodec* voice_codec();

} // namespace velmo
