#include "server/media_server.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/json.h"

namespace velmo {

std::string MediaServer::token(std::string_view room, std::string_view participant, std::string_view name,
                               std::int64_t now) const {
    auto part = [](const json::Object& object) { return b64url(bytes_of(json::write(object))); };
    auto text = part({{"alg", "HS256"}, {"typ", "JWT"}}) + "." +
                part({{"iss", key},
                      {"sub", participant},
                      {"name", name},
                      {"exp", now + 3600},
                      {"video", json::Object{{"room", room}, {"roomJoin", true}}}});
    auto signature = hmac_sha256(bytes_of(secret), {bytes_of(text)});
    return text + "." + b64url(signature.view());
}

} // namespace velmo
