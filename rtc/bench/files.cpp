/*
 * Measures whether sending a file delays the sound of a direct call. Two workers join one room and
 * beep at the start of each second of a shared clock, so the moment at which a beep is played
 * tells how late it is. The sender says the worst and the mean delay before the file, then the
 * same two for the transfer, and measure_files takes them in this order.
 */
#include "rtc/bench/call_sections.h"
#include "rtc/bench/worker.h"
#include "rtc/tests/caller.h"

#include <fstream>
#include <numeric>

namespace velmo::rtc {
namespace {

using Clock = std::chrono::steady_clock;
// These are 52,428,800 bytes; shifting back by 20 gives the 50 MB that are printed.
constexpr auto file_size = 50 << 20;

/// All processes beep at the same moments: at the beginning of each second of the system's clock.
std::chrono::milliseconds since_beep() {
    // The remainder lies between 0 and 999 ms: at 12.340 s it is 340.
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch() % 1s);
}

std::jthread beep(std::shared_ptr<LocalSound> sound) {
    return std::jthread([sound = std::move(sound), tone = Tone(440)](const std::stop_token& stop) mutable {
        const std::array<std::int16_t, frame_length> silence{};
        // Adding 10 ms to the planned time rather than to the current one keeps late wake-ups from
        // adding up.
        for (auto next = Clock::now(); !stop.stop_requested(); next += 10ms) {
            const auto note = tone.next();
            sound->push(since_beep() < 200ms ? note : silence);
            std::this_thread::sleep_until(next);
        }
    });
}

/// Notes how late the others' beeps are played.
class Ear final : public Speaker {
public:
    bool play(std::span<const std::int16_t> samples) override {
        const bool is_loud = level_of(samples) > 0.5;
        // Just the first loud frame of a beep is noted. The flag falls after 30 quiet frames in a
        // row, well within the roughly 80 silent ones that are pushed between two beeps.
        if (is_loud && !std::exchange(m_was_loud, true)) {
            std::lock_guard lock(m_lock);
            m_delays.push_back(static_cast<double>(since_beep().count()));
        }
        m_quiet_frames = is_loud ? 0 : m_quiet_frames + 1;
        m_was_loud &= m_quiet_frames < 30; // A gap within a beep begins no other one.
        return false;                      // It isn't a device that says when it wants more.
    }
    std::vector<double> take_delays() {
        std::lock_guard lock(m_lock);
        return std::exchange(m_delays, {});
    }

private:
    bool m_was_loud = false;
    int m_quiet_frames = 0;
    std::mutex m_lock;
    std::vector<double> m_delays;
};

void say_delays(Ear& ear) {
    const auto delays = ear.take_delays();
    // Without a beep the delay counts as a whole second, more than since_beep can give.
    say(delays.empty() ? 1000 : std::ranges::max(delays));
    say(delays.empty() ? 1000 : std::accumulate(delays.begin(), delays.end(), 0.0) / std::ssize(delays));
}

// The call uses the members above it, so they are built before it and destroyed after it. The
// voice is stopped and joined first of all.
struct Beeper {
    Beeper(const std::string& server, const std::string& room)
        : call(join_direct_call(
              pool.get_executor(),
              {.server = server, .room = *parse_room_link(room), .media = media, .files = files.path()},
              [reports = reports](CallReport report) { reports->put(std::move(report)); })) {}

    boost::asio::thread_pool pool{2};
    CallMedia media;
    const TemporaryFolder files;
    const std::shared_ptr<Reports> reports = std::make_shared<Reports>();
    const std::unique_ptr<OngoingCall> call;
    const std::jthread voice = beep(media.microphone);
};

void send_file(const std::string& server, const std::string& room) {
    const auto ear = std::make_shared<Ear>();
    set_speaker(ear);
    Beeper ann(server, room);
    ann.reports->expect<call_report::PeerJoined>();
    std::this_thread::sleep_for(3s); // The first beeps are late while everything begins.
    // Taking them empties the list, so the next figures cover just the following five seconds.
    ear->take_delays();
    std::this_thread::sleep_for(5s);
    say_delays(*ear);
    const auto path = ann.files.path() / "file";
    std::ofstream(path, std::ios::binary) << std::string(file_size, 'x');
    ann.call->send_file({"file", "file", "file", "", path, file_size});
    ann.reports->expect<call_report::FileComplete>();
    say_delays(*ear);
}

void receive_file(const std::string& server, const std::string& room) {
    Beeper ben(server, room);
    for (;;)
        ben.reports->expect<call_report::Levels>();
}

} // namespace

void measure_files(const std::string& server) {
    const auto room = Room::generate(false).link();
    const Worker receiver([&] { receive_file(server, room); });
    Worker sender([&] { send_file(server, room); });
    const auto worst_before = sender.number(), before = sender.number();
    // The sender creates the file after saying the first two numbers, so the time includes writing
    // it to disk.
    const auto start = Clock::now();
    const auto worst = sender.number(), meanwhile = sender.number();
    const std::chrono::duration<double> took = Clock::now() - start;
    fmt::print("2 people, a file of {} MB takes {:.1f} s, its sender hears the other after {:.0f} ms (at "
               "most {:.0f}), "
               "before it after {:.0f} ms (at most {:.0f})\n",
               file_size >> 20, took.count(), meanwhile, worst, before, worst_before);
    std::fflush(stdout);
}

} // namespace velmo::rtc
