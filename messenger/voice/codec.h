#pragma once
#include "core/bytes.h"
#include "platform/sound/sound.h"

#include <expected>
#include <memory>
#include <span>
#include <string>
#include <vector>

/// What FFmpeg does for voice notes. It stands in a module of its own, which is loaded with the first
/// recording or the first note that plays.
namespace velmo {

/// Makes AAC frames of sound. An error is for people, and ends it.
class AacEncoder {
public:
    virtual ~AacEncoder() = default;

    /// Appends the frames that are ready, which may be none.
    virtual std::expected<void, std::string> encode(std::span<const std::int16_t> samples,
                                                    std::vector<Bytes>& frames) = 0;
    /// Appends the last ones: some sound is held back until then.
    virtual std::expected<void, std::string> finish(std::vector<Bytes>& frames) = 0;
};

/// The sound of a file that anybody may have made. It is decoded while it is read, and only the file itself
/// is kept.
class SoundFile : public SoundSource {
public:
    /// In seconds, as far as the file tells.
    virtual double length() const = 0;
    /// Goes on from there, or from the nearest place before it.
    virtual void seek(double seconds) = 0;
};

class VoiceCodec {
public:
    virtual ~VoiceCodec() = default;

    virtual std::expected<std::unique_ptr<AacEncoder>, std::string> make_encoder() = 0;
    /// Null when there is no sound in it that can be played. May take some seconds.
    virtual std::unique_ptr<SoundFile> open(Bytes file) = 0;
};

/// Null when the module can't be loaded. Takes a tenth of a second the first time.
VoiceCodec* voice_codec();

} // namespace velmo
