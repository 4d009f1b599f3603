#pragma once
#include "rtc/video.h"

#include <api/video/video_frame.h>
#include <array>
#include <mutex>

namespace velmo::rtc {

/// Keeps the latest frame of a video and converts it into pixels only on request.
class NewestPicture final : public Video {
public:
    /// Called on the library's threads.
    void put(const webrtc::VideoFrame& frame);
    void clear();

    std::optional<Frame> newer_than(std::uint64_t number, Room room) override;

private:
    std::shared_ptr<Picture> reusable(int width, int height);

    std::mutex m_lock;
    std::optional<webrtc::VideoFrame> m_newest;
    std::uint64_t m_count = 0;
    std::array<std::shared_ptr<Picture>, 3> m_pictures; ///< only used by newer_than()
};

} // namespace velmo::rtc
