#pragma once
#include "server/media_server.h"

#include <string>
#include <string_view>
#include <variant>

namespace velmo {
class Forwarder;
}

namespace velmo::server {

/// What carries the sound and pictures of calls that are held on the server: this server's own forwarder, or
/// an outside LiveKit server.
class CallMedia {
public:
    explicit CallMedia(Forwarder& own) : m_media(&own) {}
    explicit CallMedia(MediaServer outside) : m_media(std::move(outside)) {}

    struct Way {
        std::string url;
        std::string token;
    };
    /// Lets one participant of a room in. ADDRESS: the one at which they have reached this server.
    Way admit(std::string_view room, std::string_view participant, std::string_view name,
              std::string_view address) const;
    /// They have left the room here, or lost their connection to it. Sound and pictures go on.
    void step_out(std::string_view room, std::string_view participant) const;
    /// Cuts them off. People on an outside server leave it by themselves.
    void remove(std::string_view room, std::string_view participant) const;
    void close(std::string_view room) const;

private:
    std::variant<Forwarder*, MediaServer> m_media;
};

} // namespace velmo::server
