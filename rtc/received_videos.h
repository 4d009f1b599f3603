#pragma once
#include "rtc/call_report.h"
#include "rtc/remote_media.h"

#include <map>
#include <mutex>

namespace velmo::rtc {

/// The videos sent by the others in a call. The call changes them on its strand; they can be looked up from
/// any thread.
class ReceivedVideos {
public:
    /// Somebody's pictures. A camera has none while nothing is arriving; a screen keeps the last one.
    std::shared_ptr<Video> find(std::string_view peer, VideoKind kind) const;
    bool arrives(std::string_view peer, VideoKind kind) const;

    void add(const std::string& peer, VideoKind kind, std::shared_ptr<RemoteVideo> video);
    /// The videos that started or stopped arriving since the last call.
    std::vector<call_report::PeerVideo> changes();
    /// A video that its sender has switched off doesn't count as arriving, even if some pictures are still on
    /// their way.
    void set_muted(const std::string& peer, VideoKind kind, bool muted);
    /// The next picture belongs to a different screen.
    void forget_picture(const std::string& peer, VideoKind kind);
    /// Returns whether it was still arriving.
    bool remove(const std::string& peer, VideoKind kind);
    void clear();

private:
    struct Entry {
        std::shared_ptr<RemoteVideo> video;
        bool muted = false;
        bool seen = false; ///< as last reported

        /// A shared screen may legitimately be black. Nobody sends pictures of a screen they don't share.
        bool arrives(VideoKind kind) const {
            return !muted && (kind == VideoKind::Screen ? video->is_coming() : video->is_live());
        }
    };

    mutable std::mutex m_lock;
    std::map<std::pair<std::string, VideoKind>, Entry> m_videos; ///< protected by the lock
};

} // namespace velmo::rtc
