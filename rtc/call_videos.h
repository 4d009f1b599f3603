#pragma once
#include "rtc/call_report.h"
#include "rtc/remote_media.h"

#include <map>
#include <mutex>

namespace velmo::rtc {

/// The videos that the others in a call send. The call changes them on its strand; they may be looked up from
/// any thread.
class CallVideos {
public:
    /// Somebody's pictures; none while none arrive.
    std::shared_ptr<Video> find(std::string_view peer, VideoKind kind) const;

    void add(const std::string& peer, VideoKind kind, std::shared_ptr<RemoteVideo> video);
    /// Those that began or ceased to arrive since this was last asked.
    std::vector<call_report::PeerVideo> changes();
    /// What its sender has switched off doesn't count as arriving, whatever is still on its way.
    void set_muted(const std::string& peer, VideoKind kind, bool muted);
    /// Whether it arrived until now.
    bool remove(const std::string& peer, VideoKind kind);
    void clear();

private:
    struct Entry {
        std::shared_ptr<RemoteVideo> video;
        bool muted = false;
        bool seen = false; ///< as last reported

        /// A shared screen may well be dark. Who shares none sends no pictures of it.
        bool arrives(VideoKind kind) const {
            return !muted && (kind == VideoKind::Screen ? video->is_coming() : video->is_live());
        }
    };

    mutable std::mutex m_lock;
    std::map<std::pair<std::string, VideoKind>, Entry> m_videos; ///< behind the lock
};

} // namespace velmo::rtc
