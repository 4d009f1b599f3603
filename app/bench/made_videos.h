#pragma once
#include "messenger/call_media.h"

#include <memory>
#include <vector>

namespace velmo::bench {

/// Videos that get 30 frames a second, all made before, so that making them costs nothing.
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
