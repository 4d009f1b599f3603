#pragma once
#include "messenger/call_media.h"

#include <memory>
#include <vector>

namespace velmo::bench {

/// Videos at 30 frames per second that were all generated beforehand, so that this costs nothing while
/// measuring.
class MadeVideos {
public:
    MadeVideos(int count, int width, int height);
    ~MadeVideos();
    std::shared_ptr<CallVideo> at(std::size_t place) const;

private:
    struct Feed;
    std::unique_ptr<Feed> m_feed;
};

} // namespace velmo::bench
