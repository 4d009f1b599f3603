#include "core/try.h"
#include "messenger/voice/codec.h"
#include "messenger/voice/m4a.h"
#include "messenger/voice_trial.h"

#include <array>

namespace velmo::voice_trial {

bool has_codecs() { return voice_codec() != nullptr; }

std::expected<SilentNote, std::string> encode_silence() {
    VoiceCodec* codec = voice_codec();
    if (!codec)
        return std::unexpected("the encoder isn't there");
    const auto encoder = TRY(codec->make_encoder());
    std::vector<Bytes> frames;
    // In pieces as a microphone delivers them.
    constexpr std::array<std::int16_t, sound_rate / 100> ten_milliseconds{};
    for (int i = 0; i < 100; ++i)
        TRY(encoder->encode(ten_milliseconds, frames));
    TRY(encoder->finish(frames));
    return SilentNote{.frames = frames.size(), .file = write_m4a(frames)};
}

} // namespace velmo::voice_trial
