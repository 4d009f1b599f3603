#include "rtc/local_sound.h"

#include <algorithm>
#include <api/notifier.h>
#include <cmath>
#include <mutex>

namespace velmo::rtc {

float level_of(std::span<const std::int16_t> samples) {
    double sum = 0;
    for (const double sample : samples)
        sum += sample * sample;
    if (sum == 0)
        return 0;
    const auto decibels = 10 * std::log10(sum / static_cast<double>(samples.size()) / (32'768.0 * 32'768.0));
    return static_cast<float>(std::clamp((decibels + 60) / 60, 0.0, 1.0));
}

void LevelMeter::hear(std::span<const std::int16_t> samples) {
    const auto level = level_of(samples);
    for (auto before = m_highest.load(); level > before && !m_highest.compare_exchange_weak(before, level);) {
    }
}

class LocalSound::Track::Source : public webrtc::Notifier<webrtc::AudioSourceInterface> {
public:
    void push(std::span<const std::int16_t> samples) {
        std::lock_guard lock(m_lock);
        for (auto* sink : m_sinks)
            sink->OnData(samples.data(), 16, sample_rate, samples.size() / frame_length, frame_length,
                         absl::nullopt);
    }

private:
    SourceState state() const override { return kLive; }
    bool remote() const override { return false; }
    /// The sound has already been cleaned up when it is pushed.
    const cricket::AudioOptions options() const override {
        cricket::AudioOptions options;
        options.echo_cancellation = options.auto_gain_control = options.noise_suppression = false;
        return options;
    }
    void AddSink(webrtc::AudioTrackSinkInterface* sink) override {
        std::lock_guard lock(m_lock);
        m_sinks.push_back(sink);
    }
    void RemoveSink(webrtc::AudioTrackSinkInterface* sink) override {
        std::lock_guard lock(m_lock);
        std::erase(m_sinks, sink);
    }

    std::mutex m_lock;
    std::vector<webrtc::AudioTrackSinkInterface*> m_sinks;
};

LocalSound::Track::Track(const std::string& label)
    : m_source(::rtc::make_ref_counted<Source>()),
      m_track(Library::get().factory().CreateAudioTrack(label, m_source.get())) {}

LocalSound::LocalSound(const std::string& label) : m_track(std::make_unique<Track>(label)) {}
LocalSound::~LocalSound() = default;

void LocalSound::push(std::span<const std::int16_t> samples) {
    if (m_track->m_on)
        m_track->m_level.hear(samples);
    m_track->m_source->push(samples);
}
void LocalSound::set_on(bool on) {
    m_track->m_on = on;
    m_track->m_track->set_enabled(on);
}
bool LocalSound::is_on() const { return m_track->m_on; }
float LocalSound::take_level() { return m_track->m_level.reset(); }

} // namespace velmo::rtc
