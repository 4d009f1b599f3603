#include "messenger/voice/codec.h"

#include "platform/sound/module.h"

namespace velmo {

VoiceCodec* voice_codec() {
    using Make = VoiceCodec* (*)();
    static const std::unique_ptr<VoiceCodec> codec = [] {
        const auto make = reinterpret_cast<Make>(load_from_module("velmo-aac", "velmo_voice_codec"));
        return std::unique_ptr<VoiceCodec>(make ? make() : nullptr);
    }();
    return codec.get();
}

} // namespace velmo
