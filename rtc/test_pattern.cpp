#include "rtc/local_video.h"

#include <algorithm>
#include <api/video/i420_buffer.h>
#include <cstring>
#include <thread>

namespace velmo::rtc {
namespace {

class TestPattern final : public VideoFeed {
public:
    TestPattern(LocalVideo::Track& track, int width, int height, int rate)
        : m_width(width), m_height(height), m_thread([this, &track, rate](const std::stop_token& stop) {
              draw(stop, track, std::chrono::milliseconds(1000 / std::max(rate, 1)));
          }) {}

private:
    void draw(const std::stop_token& stop, LocalVideo::Track& track,
              std::chrono::milliseconds interval) const {
        for (std::int64_t number = 0; !stop.stop_requested(); ++number) {
            const auto next = std::chrono::steady_clock::now() + interval;
            track.push(frame(number));
            std::this_thread::sleep_until(next);
        }
    }

    ::rtc::scoped_refptr<webrtc::I420Buffer> frame(std::int64_t number) const {
        const auto picture = webrtc::I420Buffer::Create(m_width, m_height);
        const auto bar = static_cast<int>(number * 8 % m_width), end = bar + m_width / 4;
        for (int y = 0; y < m_height; ++y) {
            auto* row = picture->MutableDataY() + std::ptrdiff_t{y} * picture->StrideY();
            std::memset(row, 60 + y * 120 / m_height, m_width);
            std::memset(row + bar, 200, std::min(end, m_width) - bar);
            std::memset(row, 200, std::max(end - m_width, 0)); // it comes in again at the left
        }
        std::memset(picture->MutableDataU(), 90, std::size_t(picture->StrideU()) * picture->ChromaHeight());
        std::memset(picture->MutableDataV(), 160, std::size_t(picture->StrideV()) * picture->ChromaHeight());
        return picture;
    }

    const int m_width, m_height;
    const std::jthread m_thread; // last: it ends first
};

} // namespace

std::unique_ptr<VideoFeed> start_test_pattern(LocalVideo& video, int width, int height, int rate) {
    return std::make_unique<TestPattern>(video.track(), width, height, rate);
}

} // namespace velmo::rtc
