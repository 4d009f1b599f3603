#pragma once
#include "core/secret.h"

#include <atomic>
#include <chrono>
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
    std::int64_t expires = 0;       ///< in seconds since 1970
    std::string right = "roomJoin"; ///< what it allows there

    std::string sign(std::string_view secret) const;
    /// None when it is not genuine, has expired, or opens no room.
    static std::optional<AccessToken> read(std::string_view text, std::string_view secret, std::int64_t now);
};

/// Signs tokens with a secret that nobody else has, also no other start of this server.
class TokenMint {
public:
    explicit TokenMint(std::chrono::seconds lifetime) : m_lifetime(lifetime) {}

    std::string make(std::string_view room, std::string_view identity, std::string_view name) const;
    std::optional<AccessToken> read(std::string_view text) const;
    std::chrono::seconds lifetime() const { return m_lifetime; }
    /// For tests: all tokens made so far have expired.
    void outdate() { m_passed += m_lifetime.count(); }

private:
    std::int64_t now() const;

    Secret<32> m_secret = Secret<32>::random();
    std::chrono::seconds m_lifetime;
    std::atomic<std::int64_t> m_passed = 0; ///< seconds that its clock is ahead
};

} // namespace velmo::forwarding
