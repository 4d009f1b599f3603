#include "platform/sound/microphone.h"

#include <array>
#include <atomic>
#include <charconv>
#include <cmath>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <string_view>
#include <thread>

namespace velmo {
namespace {

std::atomic<float> tone_of_program = 0; ///< 0: no test tone

/// Reads a number with nothing but white space around it.
std::optional<float> read_frequency(std::string_view text) {
    constexpr auto white = " \t\n\r\f\v";
    const auto begin = text.find_first_not_of(white);
    if (begin == text.npos)
        return {};
    text = text.substr(begin, text.find_last_not_of(white) + 1 - begin);
    float frequency = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), frequency);
    if (error != std::errc() || end != text.data() + text.size() || !(frequency >= 20 && frequency <= 20'000))
        return {};
    return frequency;
}

class ToneListening final : public Listening {
public:
    ToneListening(float frequency, Listener listener)
        : m_thread([frequency, listener = std::move(listener)](const std::stop_token& stop) {
              run(frequency, listener, stop);
          }) {}

private:
    /// Delivers pieces in real time: a delayed piece is followed immediately by the next.
    static void run(float frequency, const Listener& listener, const std::stop_token& stop) {
        constexpr float circle = 6.2831855F;
        constexpr float loudness = 0.3F * 32767;
        const float step = frequency * circle / sound_rate;
        float phase = 0;
        std::mutex lock;
        std::condition_variable_any wait;
        auto next = std::chrono::steady_clock::now();
        while (!stop.stop_requested()) {
            std::array<std::int16_t, sound_rate / 100> piece{};
            for (auto& sample : piece) {
                sample = static_cast<std::int16_t>(std::sin(phase) * loudness);
                phase = std::fmod(phase + step, circle);
            }
            listener.hear(piece);
            next += std::chrono::milliseconds(10);
            std::unique_lock held(lock);
            wait.wait_until(held, stop, next, [] { return false; });
        }
    }

    std::jthread m_thread;
};

} // namespace

std::optional<float> test_tone() {
    const float set = tone_of_program;
    const char* wanted = std::getenv("VELMO_SYNTHETIC_AUDIO");
    if (!wanted)
        return set > 0 ? std::optional(set) : std::nullopt;
    if (const auto frequency = read_frequency(wanted))
        return frequency;
    return set > 0 ? set : std::string_view(wanted) == "1" ? usual_test_tone : 440;
}

void use_test_tone(float frequency) { tone_of_program = frequency; }

std::unique_ptr<Listening> play_tone(float frequency, Listener listener) {
    return std::make_unique<ToneListening>(frequency, std::move(listener));
}

std::expected<std::unique_ptr<Listening>, std::string>
listen(const std::optional<std::string>& microphone, Listener listener, const std::stop_token& stop) {
    if (const auto frequency = test_tone())
        return play_tone(*frequency, std::move(listener));
    return sound_server().listen(microphone, std::move(listener), stop);
}

} // namespace velmo
