#pragma once
#include "server/media/access_token.h"
#include "server/media/media_room.h"

#include <map>

namespace velmo::forwarding {

/// All rooms, and who may enter them.
class RoomRegistry {
public:
    RoomRegistry(UdpPort& port, std::chrono::seconds token_lifetime, std::size_t most_people)
        : m_port(port), m_most_people(most_people), m_mint(token_lifetime) {}

    const TokenMint& mint() const { return m_mint; }

    void admit(const std::string& room, const std::string& identity);
    /// Somebody's connection to the account server ended. They may stay as long as nobody needs their place.
    void step_out(const std::string& room, const std::string& identity);
    void send_away(const std::string& room, const std::string& identity);
    void close(const std::string& room, media::Leave::Reason reason);
    void close_all(media::Leave::Reason reason);

    /// The content of a token; nothing if it isn't genuine or its holder is no longer admitted.
    std::optional<AccessToken> check(std::string_view token) const;

    std::shared_ptr<Member> enter(const AccessToken& token, Member::Arrival arrival);
    /// Continues the stay of somebody whose signalling connection broke. Returns null if that stay has ended.
    std::shared_ptr<Member> resume(const AccessToken& token, std::string_view sid, Member::Arrival arrival);

    /// Finds somebody in any room; null if they aren't in one.
    Member* find(std::string_view identity) const;
    bool is_empty() const;

    /// For tests: gives everybody in a room a new token, and expires all others.
    void outdate_tokens();

    /// Call this every few milliseconds.
    void tick(Time now);

    /// Null if there is none.
    Room* room_named(std::string_view name);

private:
    UdpPort& m_port;
    std::size_t m_most_people;
    Certificate m_certificate;
    TokenMint m_mint;
    std::map<std::string, Room, std::less<>> m_rooms;
};

} // namespace velmo::forwarding
