#include "rtc/remote_media.h"

#include "rtc/library.h"

namespace velmo::rtc {
namespace {

using Clock = std::chrono::steady_clock;

bool is_recent(Clock::time_point picture) {
    return picture != Clock::time_point::min() && Clock::now() - picture < std::chrono::milliseconds(1500);
}

} // namespace

RemoteSound::RemoteSound(::rtc::scoped_refptr<webrtc::AudioTrackInterface> track)
    : m_track(std::move(track)) {
    m_track->AddSink(this);
}
RemoteSound::~RemoteSound() { m_track->RemoveSink(this); }

void RemoteSound::set_volume(double volume) {
    Library::get().post([track = m_track, volume = std::clamp(volume, 0.0, 2.0)] {
        if (auto* source = track->GetSource())
            source->SetVolume(volume);
    });
}

void RemoteSound::OnData(const void* samples, int, int, std::size_t channels, std::size_t frames) {
    m_level.hear({static_cast<const std::int16_t*>(samples), channels * frames});
}

RemoteVideo::RemoteVideo(::rtc::scoped_refptr<webrtc::VideoTrackInterface> track)
    : m_track(std::move(track)) {
    m_track->AddOrUpdateSink(this, {});
}
RemoteVideo::~RemoteVideo() { m_track->RemoveSink(this); }

bool RemoteVideo::is_coming() const { return is_recent(m_last); }
bool RemoteVideo::is_live() const { return is_recent(m_last_lit); }

void RemoteVideo::OnFrame(const webrtc::VideoFrame& frame) {
    if (m_frames++ % 4 == 0)
        m_lit = is_lit(*frame.video_frame_buffer());
    m_last = Clock::now();
    if (m_lit)
        m_last_lit = m_last.load();
    m_pictures->put(frame);
}

bool is_lit(webrtc::VideoFrameBuffer& picture) {
    constexpr int darkest_seen = 24;
    const auto planes = picture.ToI420();
    if (!planes || planes->width() == 0 || planes->height() == 0)
        return true;
    for (int y = 1; y < 8; y += 2) {
        const auto* row = planes->DataY() + std::ptrdiff_t{planes->height() * y / 8} * planes->StrideY();
        for (int x = 1; x < 8; x += 2) {
            if (row[planes->width() * x / 8] >= darkest_seen)
                return true;
        }
    }
    return false;
}

} // namespace velmo::rtc
