#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace velmo {

/// The LiveKit server that carries the sound and pictures of server calls.
struct MediaServer {
    std::string url;
    std::string key;
    std::string secret;

    /// Lets one participant into one of its rooms: a JSON Web Token, good for ten minutes from `now`
    /// (seconds). The media server sends new ones to those who are in the room. Tokens with other rights open
    /// its HTTP API.
    std::string token(std::string_view room, std::string_view participant, std::string_view name,
                      std::int64_t now, std::string_view right = "roomJoin") const;
};

} // namespace velmo
