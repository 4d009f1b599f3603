#include "messenger/voice/aac/encoder.h"
#include "messenger/voice/aac/libraries.h"
#include "messenger/voice/aac/sound_file.h"

namespace {

class Codec final : public velmo::VoiceCodec {
public:
    Codec() {
        // Otherwise FFmpeg prints everything it finds odd about a file to standard error.
        av_log_set_level(AV_LOG_QUIET);
        // A file of a few kilobytes can claim to contain a billion pieces. A day of sound needs less than
        // this.
        av_max_alloc(std::size_t{128} << 20);
    }

    std::expected<std::unique_ptr<velmo::AacEncoder>, std::string> make_encoder() override {
        return velmo::aac::make_encoder();
    }
    std::unique_ptr<velmo::SoundFile> open(velmo::Bytes file) override {
        return velmo::aac::open(std::move(file));
    }
};

} // namespace

extern "C" velmo::VoiceCodec* velmo_voice_codec() { return new Codec; }
