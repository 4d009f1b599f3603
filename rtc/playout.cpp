#include "rtc/playout.h"

#include "rtc/sound.h"

#include <api/make_ref_counted.h>
#include <array>
#include <atomic>
#include <modules/audio_device/include/audio_device_default.h>
#include <mutex>
#include <thread>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

std::mutex speaker_lock;
std::shared_ptr<Speaker> current_speaker; // behind the lock

std::shared_ptr<Speaker> speaker() {
    std::lock_guard lock(speaker_lock);
    return current_speaker;
}

/// Asks for sound all the time, whether or not anybody listens: otherwise remote tracks would stand still.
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
        std::array<std::int16_t, 2 * frame_length> samples{};
        for (auto next = std::chrono::steady_clock::now(); !stop.stop_requested();) {
            std::size_t count = 0;
            std::int64_t elapsed = 0, ntp_time = 0;
            if (auto* transport = m_transport.load())
                transport->NeedMorePlayData(frame_length, 4, 2, sample_rate, samples.data(), count, &elapsed,
                                            &ntp_time);
            if (const auto device = speaker(); device && device->play(samples)) {
                next = std::chrono::steady_clock::now();
                continue;
            }
            // Who is late doesn't catch up: calls without a pause would keep the mixer from everybody else.
            next = std::max(next + 10ms, std::chrono::steady_clock::now() + 2ms);
            std::this_thread::sleep_until(next);
        }
    }

    std::atomic<webrtc::AudioTransport*> m_transport = nullptr;
    std::jthread m_player;
};

} // namespace

void set_speaker(std::shared_ptr<Speaker> chosen) {
    std::lock_guard lock(speaker_lock);
    std::swap(current_speaker, chosen);
}

::rtc::scoped_refptr<webrtc::AudioDeviceModule> playout() { return ::rtc::make_ref_counted<Playout>(); }

} // namespace velmo::rtc
