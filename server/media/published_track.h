#pragma once
#include "core/media_messages.h"
#include "server/media/packet_stream.h"

namespace velmo::forwarding {

class Relay;

/// Something that a participant sends to the room: a microphone, a camera, a screen or its sound.
struct PublishedTrack {
    media::Track info;
    std::string owner;                ///< the id of the participant's stay
    std::string cid;                  ///< the participant's own name for it
    bool is_running = false;          ///< set once its packets may arrive
    std::vector<Stream> streams{};    ///< one for each size, in no particular order
    std::vector<Relay*> relays{};     ///< the relays that forward it to others
    std::vector<Time> last_watched{}; ///< for each of the streams
    int loudest = 127;                ///< since the last check, in decibels below the maximum

    bool is_video() const { return info.type == media::TrackType::Video; }
    bool is_shared() const {
        using enum media::TrackSource;
        return info.source == Screen || info.source == ScreenSound;
    }
    /// Whether the others know about it. What is shared is gone for them while it is muted: not every client
    /// would take the empty screen away.
    bool is_shown() const { return is_running && !(info.muted && is_shared()); }
};

} // namespace velmo::forwarding
