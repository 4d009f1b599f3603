#include "rtc/local_video.h"

#include <algorithm>
#include <api/video/i420_buffer.h>
#include <cstring>
#include <thread>

namespace velmo::rtc {
namespace {

::rtc::scoped_refptr<webrtc::I420Buffer> draw(int width, int height, std::int64_t number) {
    const auto picture = webrtc::I420Buffer::Create(width, height);
    const auto bar = static_cast<int>(number * 8 % width), end = bar + width / 4;
    for (int y = 0; y < height; ++y) {
        auto* row = picture->MutableDataY() + std::ptrdiff_t{y} * picture->StrideY();
        std::memset(row, 60 + y * 120 / height, width);
        std::memset(row + bar, 200, std::min(end, width) - bar);
        std::memset(row, 200, std::max(end - width, 0)); // it reappears on the left
    }
    std::memset(picture->MutableDataU(), 90, std::size_t(picture->StrideU()) * picture->ChromaHeight());
    std::memset(picture->MutableDataV(), 160, std::size_t(picture->StrideV()) * picture->ChromaHeight());
    return picture;
}

class TestPattern final : public VideoFeed {
public:
    TestPattern(LocalVideo::Track& track, int width, int height, int rate)
        : m_width(width), m_height(height), m_thread([this, &track, rate](const std::stop_token& stop) {
              run(stop, track, std::chrono::milliseconds(1000 / std::max(rate, 1)));
          }) {}

private:
    void run(const std::stop_token& stop, LocalVideo::Track& track,
             std::chrono::milliseconds interval) const {
        for (std::int64_t number = 0; !stop.stop_requested(); ++number) {
            const auto next = std::chrono::steady_clock::now() + interval;
            track.push(draw(m_width, m_height, number));
            std::this_thread::sleep_until(next);
        }
    }

    const int m_width, m_height;
    const std::jthread m_thread; // declared last, so that it ends first
};

} // namespace

std::unique_ptr<VideoFeed> start_test_pattern(LocalVideo& video, int width, int height, int rate) {
    return std::make_unique<TestPattern>(video.track(), width, height, rate);
}

Picture test_picture(int width, int height) {
    Picture picture{width, height, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const auto grey = static_cast<std::uint8_t>(60 + 120 * y / height);
            picture.pixels.insert(picture.pixels.end(), {grey, grey, grey, 255});
        }
    return picture;
}

} // namespace velmo::rtc
