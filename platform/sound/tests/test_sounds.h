#pragma once
#include "platform/sound/sound_server.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <mutex>
#include <numbers>
#include <thread>
#include <utility>
#include <vector>

namespace velmo {

using namespace std::chrono_literals;

inline bool soon(auto&& condition) {
    const auto deadline = std::chrono::steady_clock::now() + 60s;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        std::this_thread::sleep_for(5ms);
    }
    return true;
}

class Tone : public SoundSource {
public:
    Tone(double frequency, std::chrono::milliseconds length, int rate)
        : m_step(2 * std::numbers::pi * frequency / rate), m_left(length.count() * rate / 1000),
          m_rate(rate) {}
    int rate() const override { return m_rate; }
    bool read(Samples& samples) override {
        for (int i = 0; i < 700 && m_left > 0; ++i, --m_left)
            samples.push_back(static_cast<std::int16_t>(9000 * std::sin(m_turn += m_step)));
        return m_left > 0;
    }

private:
    double m_step;
    double m_turn = 0;
    std::int64_t m_left;
    int m_rate;
};

/// What a microphone has recorded so far.
class TestRecording {
public:
    Listener listener() {
        return {.hear =
                    [this](std::span<const std::int16_t> heard) {
                        const std::lock_guard lock(m_lock);
                        m_samples.insert(m_samples.end(), heard.begin(), heard.end());
                    },
                .end = [this] { ended = true; }};
    }
    /// Without the silence around it.
    Samples sound() {
        const std::lock_guard lock(m_lock);
        const auto is_loud = [](int sample) { return std::abs(sample) > 100; };
        const auto begin = std::ranges::find_if(m_samples, is_loud);
        const auto end = std::find_if(m_samples.rbegin(), std::make_reverse_iterator(begin), is_loud).base();
        return {begin, end};
    }
    std::size_t size() {
        const std::lock_guard lock(m_lock);
        return m_samples.size();
    }

    std::atomic<bool> ended = false;

private:
    std::mutex m_lock;
    Samples m_samples;
};

/// A busy machine may leave gaps in the sound. These don't count.
inline double frequency_of(const Samples& sound) {
    std::vector<std::size_t> waves; // how long each is
    std::size_t begin = 0;
    for (std::size_t i = 1; i < sound.size(); ++i)
        if (sound[i - 1] < 0 && sound[i] >= 0)
            waves.push_back(i - std::exchange(begin, i));
    if (waves.empty())
        return 0;
    const auto usual = waves.begin() + static_cast<std::ptrdiff_t>(waves.size() / 2);
    std::ranges::nth_element(waves, usual);
    return double(sound_rate) / double(*usual);
}

/// How strong one frequency is within a sound.
inline double share_of(double pitch, std::span<const std::int16_t> sound) {
    double sine = 0, cosine = 0;
    for (std::size_t i = 0; i < sound.size(); ++i) {
        const double turn = 2 * std::numbers::pi * pitch * double(i) / sound_rate;
        sine += sound[i] * std::sin(turn);
        cosine += sound[i] * std::cos(turn);
    }
    return 2 * std::hypot(sine, cosine) / double(sound.size());
}

} // namespace velmo
