#include "rtc/received_videos.h"

namespace velmo::rtc {

std::shared_ptr<Video> ReceivedVideos::find(std::string_view peer, VideoKind kind) const {
    std::lock_guard lock(m_lock);
    const auto found = m_videos.find({std::string(peer), kind});
    const bool is_shown = found != m_videos.end() && !found->second.muted &&
                          (kind == VideoKind::Screen || found->second.arrives(kind));
    return is_shown ? found->second.video->pictures() : nullptr;
}

bool ReceivedVideos::arrives(std::string_view peer, VideoKind kind) const {
    std::lock_guard lock(m_lock);
    const auto found = m_videos.find({std::string(peer), kind});
    return found != m_videos.end() && found->second.arrives(kind);
}

/// A video that gets replaced is destroyed outside the lock, as everywhere here, because that has to wait for
/// the library's thread.
void ReceivedVideos::add(const std::string& peer, VideoKind kind, std::shared_ptr<RemoteVideo> video) {
    std::lock_guard lock(m_lock);
    m_videos[{peer, kind}].video.swap(video);
}

std::vector<call_report::PeerVideo> ReceivedVideos::changes() {
    std::vector<call_report::PeerVideo> changes;
    std::lock_guard lock(m_lock);
    for (auto& [key, entry] : m_videos) {
        const auto arrives = entry.arrives(key.second);
        if (std::exchange(entry.seen, arrives) != arrives)
            changes.push_back({key.first, key.second, arrives});
    }
    return changes;
}

void ReceivedVideos::set_muted(const std::string& peer, VideoKind kind, bool muted) {
    std::lock_guard lock(m_lock);
    if (const auto found = m_videos.find({peer, kind}); found != m_videos.end())
        found->second.muted = muted;
}

void ReceivedVideos::forget_picture(const std::string& peer, VideoKind kind) {
    std::lock_guard lock(m_lock);
    if (const auto found = m_videos.find({peer, kind}); found != m_videos.end())
        found->second.video->forget_picture();
}

bool ReceivedVideos::remove(const std::string& peer, VideoKind kind) {
    const auto gone = [&] {
        std::lock_guard lock(m_lock);
        return m_videos.extract({peer, kind});
    }();
    return !gone.empty() && gone.mapped().seen;
}

void ReceivedVideos::clear() {
    decltype(m_videos) gone;
    std::lock_guard lock(m_lock);
    m_videos.swap(gone);
}

} // namespace velmo::rtc
