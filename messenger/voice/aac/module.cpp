#include "messenger/voice/aac/encoder.h"
#include "messenger/voice/aac/libraries.h"
#include "messenger/voice/aac/sound_file.h"

namespace {

class Codec final : public velmo::VoiceCodec {
public:
    // It would tell standard error all that it finds odd in a file.
    Codec() { av_log_set_level(AV_LOG_QUIET); }

    std::expected<std::unique_ptr<velmo::AacEncoder>, std::string> make_encoder() override {
        return velmo::aac::make_encoder();
    }
    std::unique_ptr<velmo::SoundFile> open(velmo::Bytes file) override {
        return velmo::aac::open(std::move(file));
    }
};

} // namespace

extern "C" velmo::VoiceCodec* velmo_voice_codec() { return new Codec; }
