#include "rtc/local_video.h"

#include <rtc_base/time_utils.h>

namespace velmo::rtc {

class LocalVideo::Track::Source : public ::rtc::AdaptedVideoTrackSource {
public:
    explicit Source(VideoKind kind) : m_kind(kind) {}

    void push(const webrtc::VideoFrame& frame) {
        int width = 0, height = 0, part_width = 0, part_height = 0, x = 0, y = 0;
        if (!AdaptFrame(frame.width(), frame.height(), frame.timestamp_us(), &width, &height, &part_width,
                        &part_height, &x, &y))
            return;
        if (width == frame.width() && height == frame.height())
            return OnFrame(frame);
        auto smaller = frame;
        smaller.set_video_frame_buffer(
            frame.video_frame_buffer()->CropAndScale(x, y, part_width, part_height, width, height));
        OnFrame(smaller);
    }

private:
    SourceState state() const override { return kLive; }
    bool remote() const override { return false; }
    bool is_screencast() const override { return m_kind == VideoKind::Screen; }
    absl::optional<bool> needs_denoising() const override { return false; }

    const VideoKind m_kind;
};

LocalVideo::Track::Track(VideoKind kind)
    : m_source(::rtc::make_ref_counted<Source>(kind)),
      m_track(Library::get().factory().CreateVideoTrack(
          kind == VideoKind::Screen ? "velmo-screen" : "velmo-video", m_source.get())) {
    m_track->set_enabled(false);
}

void LocalVideo::Track::push(const ::rtc::scoped_refptr<webrtc::VideoFrameBuffer>& picture,
                             webrtc::VideoRotation rotation) {
    if (!m_on)
        return;
    const auto frame = webrtc::VideoFrame::Builder()
                           .set_video_frame_buffer(picture)
                           .set_rotation(rotation)
                           .set_timestamp_us(::rtc::TimeMicros())
                           .build();
    m_preview->put(frame);
    m_source->push(frame);
}

LocalVideo::LocalVideo(VideoKind kind) : m_track(std::make_shared<Track>(kind)) {}
LocalVideo::~LocalVideo() { stop(); }

void LocalVideo::start(std::unique_ptr<VideoFeed> feed) {
    {
        std::lock_guard lock(m_track->m_lock);
        std::swap(m_track->m_feed, feed);
    }
    m_track->m_on = true;
    m_track->m_track->set_enabled(true);
}

void LocalVideo::stop() {
    m_track->m_on = false;
    m_track->m_track->set_enabled(false);
    std::unique_ptr<VideoFeed> ended;
    {
        std::lock_guard lock(m_track->m_lock);
        std::swap(m_track->m_feed, ended);
    }
    ended.reset();
    m_track->m_preview->clear();
}

bool LocalVideo::is_on() const { return m_track->m_on; }

bool LocalVideo::adapt(const ScreenQuality& quality) {
    std::lock_guard lock(m_track->m_lock);
    return m_track->m_feed && m_track->m_feed->adapt(quality);
}

std::optional<std::string> LocalVideo::failure() const {
    std::lock_guard lock(m_track->m_lock);
    return m_track->m_feed ? m_track->m_feed->failure() : std::nullopt;
}

std::shared_ptr<Video> LocalVideo::preview() const { return m_track->m_preview; }

} // namespace velmo::rtc
