#pragma once
#include "platform/tests/temporary_folder.h"
#include "rtc/direct_call.h"
#include "rtc/peer_link.h"
#include "server/server.h"

#include <boost/asio/thread_pool.hpp>
#include <gtest/gtest.h>

#include <cmath>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <numbers>
#include <thread>

namespace velmo::rtc {

using namespace std::chrono_literals;

/// Generates frames of a steady tone.
class Tone {
public:
    explicit Tone(double pitch, int channels = 1)
        : m_pitch(pitch), m_samples(std::size_t(frame_length) * static_cast<std::size_t>(channels)) {}

    std::span<const std::int16_t> next() {
        for (std::size_t i = 0; i < m_samples.size(); ++i) {
            const auto frame = i * frame_length / m_samples.size();
            const auto moment = static_cast<double>(m_frames * frame_length + frame);
            m_samples[i] = static_cast<std::int16_t>(
                8000 * std::sin(2 * std::numbers::pi * m_pitch * moment / sample_rate));
        }
        ++m_frames;
        return m_samples;
    }

private:
    double m_pitch;
    std::vector<std::int16_t> m_samples;
    std::int64_t m_frames = 0;
};

/// Sends a tone until the thread is destroyed.
inline std::jthread sing(std::shared_ptr<LocalSound> sound, double pitch, int channels = 1) {
    return std::jthread(
        [sound = std::move(sound), tone = Tone(pitch, channels)](const std::stop_token& stop) mutable {
            for (auto next = std::chrono::steady_clock::now(); !stop.stop_requested(); next += 10ms) {
                sound->push(tone.next());
                std::this_thread::sleep_until(next);
            }
        });
}

/// The reports of a call that haven't been read yet. May outlive its reader.
class Reports {
public:
    void put(CallReport report) {
        std::lock_guard lock(m_lock);
        m_reports.push_back(std::move(report));
        m_arrived.notify_all();
    }
    /// Returns nothing if there is no report within two minutes.
    std::optional<CallReport> next() {
        std::unique_lock lock(m_lock);
        if (std::chrono::steady_clock::now() > m_end ||
            !m_arrived.wait_until(lock, m_end, [&] { return !m_reports.empty(); }))
            return std::nullopt;
        auto report = std::move(m_reports.front());
        m_reports.pop_front();
        return report;
    }
    void forget() {
        std::lock_guard lock(m_lock);
        m_reports.clear();
    }
    void begin_to_read() { m_end = std::chrono::steady_clock::now() + 120s; }

    /// Waits for the next report of this type that fits, skipping all others.
    template <class Report>
    Report expect(const std::function<bool(const Report&)>& fits = [](const Report&) { return true; }) {
        begin_to_read();
        while (auto report = next()) {
            if (auto* found = std::get_if<Report>(&*report); found && fits(*found))
                return std::move(*found);
        }
        throw std::runtime_error("a report didn't come");
    }

    /// Waits for whichever of the two comes first.
    template <class Report, class Other> std::variant<Report, Other> expect_first() {
        begin_to_read();
        while (auto report = next()) {
            if (auto* found = std::get_if<Report>(&*report))
                return std::move(*found);
            if (auto* found = std::get_if<Other>(&*report))
                return std::move(*found);
        }
        throw std::runtime_error("a report didn't come");
    }

private:
    std::mutex m_lock;
    std::condition_variable m_arrived;
    std::deque<CallReport> m_reports;
    std::chrono::steady_clock::time_point m_end;
};

/// A person in a call, whose voice is a tone.
class Person {
public:
    explicit Person(double pitch) : m_voice(sing(media.microphone, pitch)) {}
    Person(const Person&) = delete;
    Person& operator=(const Person&) = delete;

    template <class Report>
    Report expect(const std::function<bool(const Report&)>& fits = [](const Report&) { return true; }) {
        return m_reports->expect<Report>(fits);
    }
    template <class Report, class Other> std::variant<Report, Other> expect_first() {
        return m_reports->expect_first<Report, Other>();
    }
    /// The next report of any type.
    CallReport next_report() {
        m_reports->begin_to_read();
        return m_reports->next().value();
    }
    /// Discards the reports received so far.
    void forget_reports() { m_reports->forget(); }
    /// Waits until this many others can be heard at the same moment.
    void expect_voices(std::ptrdiff_t count) {
        expect<call_report::Levels>([&](const auto& levels) {
            return std::ranges::count_if(levels.peers, [](const auto& peer) { return peer.second > 0.5; }) ==
                   count;
        });
    }

    CallMedia media;

protected:
    CallListener listener() const {
        return [reports = m_reports](CallReport report) { reports->put(std::move(report)); };
    }

private:
    const std::shared_ptr<Reports> m_reports = std::make_shared<Reports>();
    std::jthread m_voice;
};

/// The colour in the middle of somebody's picture, once it has this size; or half of it, where a busy machine
/// may receive the smaller version.
inline std::array<int, 3> colour_of(const OngoingCall& call, const std::string& peer, VideoKind kind,
                                    int width, int height, bool or_half = false) {
    for (const auto end = std::chrono::steady_clock::now() + 40s; std::chrono::steady_clock::now() < end;) {
        const auto video = call.video(peer, kind);
        const auto frame = video ? video->newer_than(0, {}) : std::nullopt;
        const auto is = [&](int divisor) {
            return frame && frame->width == width / divisor && frame->height == height / divisor;
        };
        if (is(1) || (or_half && is(2))) {
            const auto middle = std::size_t(frame->height) / 2 * frame->width + frame->width / 2;
            const auto* pixel = &frame->picture->pixels[middle * 4];
            return {pixel[0], pixel[1], pixel[2]};
        }
        std::this_thread::sleep_for(10ms);
    }
    throw std::runtime_error("no picture of " + std::to_string(width) + " x " + std::to_string(height));
}

/// A person in a direct call.
class Caller : public Person {
public:
    Caller(boost::asio::thread_pool& pool, const Server& server, const Room& room, double pitch = 440)
        : Caller(pool, server.url(), room, pitch) {}
    Caller(boost::asio::thread_pool& pool, const std::string& url, const Room& room, double pitch = 440)
        : Person(pitch) {
        call = join_direct_call(pool.get_executor(),
                                {.server = url,
                                 .room = room,
                                 .media = media,
                                 .identity = identity,
                                 .name = "Ann",
                                 .files = files.path()},
                                listener());
    }

    const TemporaryFolder files;
    const Identity identity = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
    std::unique_ptr<OngoingCall> call;
};

struct CallTest : testing::Test {
    ~CallTest() override {
        pool.join();
        wait_for_links();
    }

    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    Room room = Room::generate(false);
    boost::asio::thread_pool pool{4};
};

} // namespace velmo::rtc
