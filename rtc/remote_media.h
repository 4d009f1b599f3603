#pragma once
#include "rtc/newest_picture.h"
#include "rtc/sound.h"

#include <api/media_stream_interface.h>
#include <atomic>

namespace velmo::rtc {

/// Somebody's voice or shared sound. The library plays it; this class measures its level and sets its volume.
class RemoteSound final : public webrtc::AudioTrackSinkInterface {
public:
    explicit RemoteSound(::rtc::scoped_refptr<webrtc::AudioTrackInterface> track);
    ~RemoteSound() override;
    RemoteSound(const RemoteSound&) = delete;
    RemoteSound& operator=(const RemoteSound&) = delete;

    /// The highest level since the last call.
    float take_level() { return m_level.reset(); }
    /// From 0 to 2.
    void set_volume(double volume);

private:
    void OnData(const void* samples, int bits, int rate, std::size_t channels, std::size_t frames) override;
    int NumPreferredChannels() const override { return 1; }

    const ::rtc::scoped_refptr<webrtc::AudioTrackInterface> m_track;
    LevelMeter m_level;
};

/// Somebody's camera or screen.
class RemoteVideo final : public ::rtc::VideoSinkInterface<webrtc::VideoFrame> {
public:
    explicit RemoteVideo(::rtc::scoped_refptr<webrtc::VideoTrackInterface> track);
    ~RemoteVideo() override;
    RemoteVideo(const RemoteVideo&) = delete;
    RemoteVideo& operator=(const RemoteVideo&) = delete;

    /// Whether pictures are arriving, whatever they show.
    bool is_coming() const;
    /// Whether the pictures that arrive aren't black, as they are when a camera is switched off.
    bool is_live() const;
    std::shared_ptr<Video> pictures() const { return m_pictures; }
    void forget_picture() { m_pictures->clear(); }

private:
    using Time = std::chrono::steady_clock::time_point;
    void OnFrame(const webrtc::VideoFrame& frame) override;

    const ::rtc::scoped_refptr<webrtc::VideoTrackInterface> m_track;
    const std::shared_ptr<NewestPicture> m_pictures = std::make_shared<NewestPicture>();
    std::atomic<Time> m_last = Time::min();
    std::atomic<Time> m_last_lit = Time::min();
    unsigned m_frames = 0; // this and the next one are only used by on_frame
    bool m_lit = true;
};

/// Whether any of a few points in the picture is visibly bright.
bool is_lit(webrtc::VideoFrameBuffer& picture);

} // namespace velmo::rtc
