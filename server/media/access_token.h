#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace velmo::forwarding {

/// What lets somebody into a room of a LiveKit server: a JSON Web Token, signed with a secret that the server
/// knows.
struct AccessToken {
    std::string issuer; ///< names the secret
    std::string room;
    std::string identity;
    std::string name{};
    std::int64_t expires = 0; ///< in seconds since 1970

    std::string sign(std::string_view secret) const;
    /// None when it is not genuine, has expired, or opens no room.
    static std::optional<AccessToken> read(std::string_view text, std::string_view secret, std::int64_t now);
};

} // namespace velmo::forwarding
