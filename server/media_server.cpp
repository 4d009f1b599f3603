#include "server/media_server.h"

#include "server/media/access_token.h"

namespace velmo {

std::string MediaServer::token(std::string_view room, std::string_view participant, std::string_view name,
                               std::int64_t now, std::string_view right) const {
    const forwarding::AccessToken token{.issuer = key,
                                        .room = std::string(room),
                                        .identity = std::string(participant),
                                        .name = std::string(name),
                                        .expires = now + 600,
                                        .right = std::string(right)};
    return token.sign(secret);
}

} // namespace velmo
