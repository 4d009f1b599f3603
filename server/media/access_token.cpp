#include "server/media/access_token.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/ids.h"
#include "core/json.h"

namespace velmo::forwarding {

namespace {

constexpr std::size_t longest_token = 4096;
constexpr std::size_t deepest_token = 8;

std::string part(const json::Object& object) { return b64url(bytes_of(json::write(object))); }

std::optional<json::Object> read_part(std::string_view text) {
    const auto bytes = b64url_decode(text);
    auto object = bytes ? json::parse_object(text_of(*bytes), deepest_token)
                        : std::unexpected(json::ParseError{"not base64url"});
    return object ? std::optional(std::move(*object)) : std::nullopt;
}

} // namespace

std::string AccessToken::sign(std::string_view secret) const {
    const auto text = part({{"alg", "HS256"}, {"typ", "JWT"}}) + "." +
                      part({{"iss", issuer},
                            {"sub", identity},
                            {"name", name},
                            {"exp", expires},
                            {"video", json::Object{{"room", room}, {right, true}}}});
    return text + "." + b64url(hmac_sha256(bytes_of(secret), {bytes_of(text)}).view());
}

std::optional<AccessToken> AccessToken::read(std::string_view text, std::string_view secret,
                                             std::int64_t now) {
    const auto first = text.find('.'), last = text.rfind('.');
    if (text.size() > longest_token || last == text.npos || first == last)
        return std::nullopt;
    const auto signature = b64url_array<32>(text.substr(last + 1));
    if (!signature ||
        Secret<32>(*signature) != hmac_sha256(bytes_of(secret), {bytes_of(text.substr(0, last))}))
        return std::nullopt;
    const auto header = read_part(text.substr(0, first));
    const auto claims = read_part(text.substr(first + 1, last - first - 1));
    if (!header || header->text("alg") != "HS256" || !claims)
        return std::nullopt;
    const auto* video = claims->object("video");
    const auto expires = claims->integer("exp");
    if (!video || video->flag("roomJoin") != true || !expires || *expires <= now)
        return std::nullopt;
    const auto word = [](const json::Object& object, std::string_view key) {
        return std::string(object.text(key).value_or(""));
    };
    return AccessToken{.issuer = word(*claims, "iss"),
                       .room = word(*video, "room"),
                       .identity = word(*claims, "sub"),
                       .name = word(*claims, "name"),
                       .expires = *expires};
}

std::string TokenMint::make(std::string_view room, std::string_view identity, std::string_view name) const {
    const AccessToken token{.issuer = "velmo-server",
                            .room = std::string(room),
                            .identity = std::string(identity),
                            .name = std::string(name),
                            .expires = now() + m_lifetime.count()};
    return token.sign(text_of(m_secret.view()));
}

std::optional<AccessToken> TokenMint::read(std::string_view text) const {
    return AccessToken::read(text, text_of(m_secret.view()), now());
}

std::int64_t TokenMint::now() const { return now_ms() / 1000 + m_passed; }

} // namespace velmo::forwarding
