#include "messenger/voice/recorder.h"

#include "messenger/voice/m4a.h"

#include <utility>

namespace velmo {

std::expected<std::unique_ptr<VoiceRecorder>, std::string>
VoiceRecorder::start(const std::optional<std::string>& device, std::function<void()> stopped,
                     const std::stop_token& stop) {
    VoiceCodec* codec = voice_codec();
    if (!codec)
        return std::unexpected("the encoder isn't there");
    auto encoder = codec->make_encoder();
    if (!encoder)
        return std::unexpected(encoder.error());
    std::unique_ptr<VoiceRecorder> recorder(new VoiceRecorder(std::move(*encoder)));
    auto* self = recorder.get();
    auto microphone = listen(device,
                             {.hear = [self](std::span<const std::int16_t> samples) { self->hear(samples); },
                              .end =
                                  [self, stopped = std::move(stopped)] {
                                      self->m_listening = false;
                                      if (stopped)
                                          stopped();
                                  }},
                             stop);
    if (!microphone)
        return std::unexpected(microphone.error());
    recorder->m_microphone = std::move(*microphone);
    return recorder;
}

/// Encoding takes a sixtieth of the sound's duration, so it can run on the microphone's thread.
void VoiceRecorder::hear(std::span<const std::int16_t> samples) {
    m_level.hear(samples);
    m_samples += samples.size();
    if (m_failure)
        return;
    if (const auto encoded = m_encoder->encode(samples, m_frames); !encoded)
        m_failure = encoded.error();
}

void VoiceRecorder::stop_listening() {
    const std::lock_guard lock(m_microphone_lock);
    m_microphone.reset();
    m_listening = false;
}

std::expected<std::optional<Bytes>, std::string> VoiceRecorder::finish() {
    stop_listening();
    if (const auto encoder = std::exchange(m_encoder, nullptr); encoder && !m_failure)
        if (const auto ended = encoder->finish(m_frames); !ended)
            m_failure = ended.error();
    if (m_failure)
        return std::unexpected(*m_failure);
    constexpr std::uint64_t shortest = sound_rate / 2;
    if (m_samples < shortest || m_frames.empty())
        return std::nullopt;
    return write_m4a(m_frames);
}

} // namespace velmo
