/*
 * Plays videos from a few pictures that are computed up front. The constructor renders the frames,
 * makes one receiver for each video and then starts a single thread, which hands them frames at a
 * steady pace until the object is destroyed. Callers share ownership of the receivers.
 */
#include "app/bench/made_videos.h"

#include "rtc/newest_picture.h"

#include <api/video/i420_buffer.h>
#include <thread>

namespace velmo::bench {
namespace {

using namespace std::chrono_literals;

/// Generates a moving picture.
std::vector<webrtc::VideoFrame> make_frames(int width, int height) {
    std::vector<webrtc::VideoFrame> frames;
    for (int number = 0; number < 8; ++number) {
        auto planes = webrtc::I420Buffer::Create(width, height);
        // Brightness runs in diagonal stripes from 40 to 219 that shift by 16 with each frame: x =
        // 100, y = 70 in frame 1 gives 186 % 180 = 6, so 46. Rows are addressed by the stride,
        // since they can be longer than the width.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                planes->MutableDataY()[y * planes->StrideY() + x] =
                    static_cast<std::uint8_t>(40 + (x + y + number * 16) % 180);
        // The color planes of I420 have half the width and height, hence their own loop. One color
        // value rises from left to right, the other from top to bottom.
        for (int y = 0; y < planes->ChromaHeight(); ++y)
            for (int x = 0; x < planes->ChromaWidth(); ++x) {
                planes->MutableDataU()[y * planes->StrideU() + x] =
                    static_cast<std::uint8_t>(255 * x / planes->ChromaWidth());
                planes->MutableDataV()[y * planes->StrideV() + x] =
                    static_cast<std::uint8_t>(255 * y / planes->ChromaHeight());
            }
        frames.push_back(webrtc::VideoFrame::Builder().set_video_frame_buffer(planes).build());
    }
    return frames;
}

} // namespace

struct MadeVideos::Feed {
    std::vector<std::shared_ptr<rtc::NewestPicture>> videos;
    std::vector<webrtc::VideoFrame> frames;
    // Declared last so that it is destroyed first: its destructor requests the stop and joins the
    // thread, while the videos and frames that it uses still exist.
    std::jthread camera{};
};

MadeVideos::MadeVideos(int count, int width, int height)
    : m_feed(std::make_unique<Feed>(
          Feed{.videos = std::vector<std::shared_ptr<rtc::NewestPicture>>(static_cast<std::size_t>(count)),
               .frames = make_frames(width, height)})) {
    for (auto& video : m_feed->videos)
        video = std::make_shared<rtc::NewestPicture>();
    // Started once both lists are complete. They aren't changed after that, so the thread reads
    // them without a lock.
    m_feed->camera = std::jthread([feed = m_feed.get()](const std::stop_token& stop) {
        auto next = std::chrono::steady_clock::now();
        for (std::size_t number = 0; !stop.stop_requested(); ++number) {
            // Each video is one frame ahead of its neighbor, so they show different pictures; with
            // eight frames, places 0 and 8 match again.
            for (std::size_t place = 0; place < feed->videos.size(); ++place)
                feed->videos[place]->put(feed->frames[(number + place) % feed->frames.size()]);
            // Waits for a fixed schedule rather than a fixed pause, so the time spent on handing
            // out frames doesn't add up and the rate stays at 30 per second.
            std::this_thread::sleep_until(next += 33'333us);
        }
    });
}

// Defined here, where Feed is complete, as the unique_ptr needs that to delete it.
MadeVideos::~MadeVideos() = default;

std::shared_ptr<CallVideo> MadeVideos::at(std::size_t place) const { return m_feed->videos.at(place); }

} // namespace velmo::bench
