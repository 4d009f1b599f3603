#pragma once
#include "core/media_messages.h"
#include "server/media/stream.h"

namespace velmo::forwarding {

class Relay;

/// Something that a member sends to the room: a microphone, a camera, a screen or its sound.
struct PublishedTrack {
    media::Track info;
    std::string owner;                ///< the id of the member's stay
    std::string cid;                  ///< what the member itself calls it
    bool is_running = false;          ///< once its packets may come
    std::vector<Stream> streams{};    ///< one for each size, in an order that says nothing
    std::vector<Relay*> relays{};     ///< those on whose way to others it is
    std::vector<Time> last_watched{}; ///< each of the streams
    int loudest = 127;                ///< since the last look, in decibels below the loudest

    bool is_video() const { return info.type == media::TrackType::Video; }
};

} // namespace velmo::forwarding
