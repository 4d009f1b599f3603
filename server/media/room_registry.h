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

    /// What a token says, when it is genuine and its holder is still let in.
    std::optional<AccessToken> check(std::string_view token) const;

    std::shared_ptr<Member> enter(const AccessToken& token, Member::Arrival arrival);
    /// For somebody whose connection to the door broke. Null: there is nothing to come back to.
    std::shared_ptr<Member> resume(const AccessToken& token, std::string_view sid, Member::Arrival arrival);

    /// In whichever room; null when they are in none.
    Member* find(std::string_view identity) const;
    bool is_empty() const;

    /// For tests: whoever is here gets a new token, and all others have expired.
    void outdate_tokens();

    /// To be called every few milliseconds.
    void tick(Time now);

    /// Null when there is none.
    Room* room_named(std::string_view name);

private:
    UdpPort& m_port;
    std::size_t m_most_people;
    Certificate m_certificate;
    TokenMint m_mint;
    std::map<std::string, Room, std::less<>> m_rooms;
};

} // namespace velmo::forwarding
