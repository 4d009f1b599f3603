#include "rtc/playout.h"

#include <api/make_ref_counted.h>
#include <array>
#include <atomic>
#include <modules/audio_device/include/audio_device_default.h>
#include <mutex>
#include <thread>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

/// The receivers of the played sound.
struct Listeners {
    std::shared_ptr<Speaker> speaker;
    std::weak_ptr<VoiceCleaner> cleaner;
};
std::mutex listeners_lock;
Listeners listeners; // protected by the lock

std::pair<std::shared_ptr<Speaker>, std::shared_ptr<VoiceCleaner>> current_listeners() {
    std::lock_guard lock(listeners_lock);
    return {listeners.speaker, listeners.cleaner.lock()};
}

/// Keeps requesting sound whether or not anybody is listening: otherwise remote tracks would stand still.
class Playout : public webrtc::webrtc_impl::AudioDeviceModuleDefault<webrtc::AudioDeviceModule> {
public:
    ~Playout() override { StopPlayout(); }

private:
    int32_t RegisterAudioCallback(webrtc::AudioTransport* transport) override {
        m_transport = transport;
        return 0;
    }
    int32_t StartPlayout() override {
        if (!m_player.joinable())
            m_player = std::jthread([this](const std::stop_token& stop) { play(stop); });
        return 0;
    }
    int32_t StopPlayout() override {
        m_player = {};
        return 0;
    }
    bool Playing() const override { return m_player.joinable(); }

    void play(const std::stop_token& stop) {
        StereoFrame samples{};
        for (auto next = std::chrono::steady_clock::now(); !stop.stop_requested();) {
            std::size_t count = 0;
            std::int64_t elapsed = 0, ntp_time = 0;
            if (auto* transport = m_transport.load())
                transport->NeedMorePlayData(frame_length, 4, 2, sample_rate, samples.data(), count, &elapsed,
                                            &ntp_time);
            const auto [speaker, cleaner] = current_listeners();
            if (cleaner)
                cleaner->played(samples);
            if (speaker && speaker->play(samples)) {
                next = std::chrono::steady_clock::now();
                continue;
            }
            // After a delay, it doesn't catch up: calling without a pause would keep others from using the
            // mixer.
            next = std::max(next + 10ms, std::chrono::steady_clock::now() + 2ms);
            std::this_thread::sleep_until(next);
        }
    }

    std::atomic<webrtc::AudioTransport*> m_transport = nullptr;
    std::jthread m_player;
};

} // namespace

void set_speaker(std::shared_ptr<Speaker> chosen) {
    std::lock_guard lock(listeners_lock);
    std::swap(listeners.speaker, chosen);
}

void remove_speaker(const std::shared_ptr<Speaker>& speaker) {
    std::lock_guard lock(listeners_lock);
    if (listeners.speaker == speaker)
        listeners.speaker.reset(); // the caller still holds a reference
}

void tell_what_is_played(const std::shared_ptr<VoiceCleaner>& cleaner) {
    std::lock_guard lock(listeners_lock);
    listeners.cleaner = cleaner;
}

::rtc::scoped_refptr<webrtc::AudioDeviceModule> playout() { return ::rtc::make_ref_counted<Playout>(); }

} // namespace velmo::rtc
