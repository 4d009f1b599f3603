#pragma once
#include "rtc/library.h"
#include "rtc/sound.h"

namespace velmo::rtc {

class LocalSound::Track {
public:
    explicit Track(const std::string& label);

    const ::rtc::scoped_refptr<webrtc::AudioTrackInterface>& track() const { return m_track; }

private:
    friend LocalSound;
    class Source;

    const ::rtc::scoped_refptr<Source> m_source;
    const ::rtc::scoped_refptr<webrtc::AudioTrackInterface> m_track;
    std::atomic<bool> m_on = true;
    LevelMeter m_level;
};

} // namespace velmo::rtc
