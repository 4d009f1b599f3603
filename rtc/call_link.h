#pragma once
#include "rtc/peer_link.h"

namespace velmo::rtc {

/// A link of a direct call. Its events are handled on the call's strand, until this object is destroyed.
struct CallLink {
    using Listener = std::function<void(PeerEvent)>;

    std::shared_ptr<PeerLink> link;
    std::shared_ptr<const Listener> listener;

    PeerLink* operator->() const { return link.get(); }
};

} // namespace velmo::rtc
