#pragma once
#include "rtc/library.h"
#include "rtc/newest_picture.h"

#include <atomic>
#include <media/base/adapted_video_track_source.h>

namespace velmo::rtc {

/// Receives the frames of a feed and passes them to the other participants, in the size and rate that their
/// lines allow, and to the user's own preview.
class LocalVideo::Track : public std::enable_shared_from_this<Track> {
public:
    explicit Track(VideoKind kind);

    /// Called on the feed's thread. Frames are dropped while the video is off.
    void push(const ::rtc::scoped_refptr<webrtc::VideoFrameBuffer>& picture,
              webrtc::VideoRotation rotation = webrtc::kVideoRotation_0);

    const ::rtc::scoped_refptr<webrtc::VideoTrackInterface>& track() const { return m_track; }

private:
    friend LocalVideo;
    class Source;

    const ::rtc::scoped_refptr<Source> m_source;
    const ::rtc::scoped_refptr<webrtc::VideoTrackInterface> m_track;
    const std::shared_ptr<NewestPicture> m_preview = std::make_shared<NewestPicture>();
    std::atomic<bool> m_on = false;
    mutable std::mutex m_lock;
    std::unique_ptr<VideoFeed> m_feed; ///< protected by the lock
};

} // namespace velmo::rtc
