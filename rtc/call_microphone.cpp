#include "rtc/call_microphone.h"

#include "rtc/playout.h"

#include <algorithm>
#include <array>
#include <modules/audio_processing/include/audio_processing.h>

namespace velmo::rtc {
namespace {

/// From the speaker's buffer through the air and back, in milliseconds. The echo canceller finds the exact
/// value.
constexpr int usual_delay = 60;

} // namespace

struct VoiceCleaner::Processing {
    ::rtc::scoped_refptr<webrtc::AudioProcessing> audio = webrtc::AudioProcessingBuilder().Create();
    const webrtc::StreamConfig mono{sample_rate, 1}, stereo{sample_rate, 2};
};

VoiceCleaner::VoiceCleaner() : m_processing(std::make_unique<Processing>()) {
    webrtc::AudioProcessing::Config config;
    config.echo_canceller.enabled = config.noise_suppression.enabled = config.high_pass_filter.enabled = true;
    m_processing->audio->ApplyConfig(config);
}
VoiceCleaner::~VoiceCleaner() = default;

void VoiceCleaner::played(std::span<const std::int16_t> samples) {
    StereoFrame ignored{};
    m_processing->audio->ProcessReverseStream(samples.data(), m_processing->stereo, m_processing->stereo,
                                              ignored.data());
}

void VoiceCleaner::clean(std::span<std::int16_t> samples) {
    m_processing->audio->set_stream_delay_ms(usual_delay);
    m_processing->audio->ProcessStream(samples.data(), m_processing->mono, m_processing->mono,
                                       samples.data());
}

CallMicrophone::CallMicrophone(std::shared_ptr<LocalSound> sound)
    : m_sound(std::move(sound)), m_cleaner(std::make_shared<VoiceCleaner>()) {
    m_frame.reserve(frame_length);
    tell_what_is_played(m_cleaner);
}
CallMicrophone::~CallMicrophone() = default;

void CallMicrophone::hear(std::span<const std::int16_t> samples) {
    while (!samples.empty()) {
        const auto some = samples.first(std::min(samples.size(), frame_length - m_frame.size()));
        m_frame.insert(m_frame.end(), some.begin(), some.end());
        samples = samples.subspan(some.size());
        if (m_frame.size() < frame_length)
            return;
        m_cleaner->clean(m_frame);
        m_sound->push(m_frame);
        m_frame.clear();
    }
}

} // namespace velmo::rtc
