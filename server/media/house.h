#pragma once
#include "server/media/access_token.h"
#include "server/media/room.h"

#include <map>

namespace velmo::forwarding {

/// All rooms, and who may enter them.
class House {
public:
    explicit House(UdpPort& port) : m_port(port) {}

    void admit(const std::string& room, const std::string& identity);
    void send_away(const std::string& room, const std::string& identity);
    void close(const std::string& room);

    /// Signed with a secret that nobody else has, also no other start of this server.
    std::string token(std::string_view room, std::string_view identity, std::string_view name) const;
    /// What a token says, when it is genuine and its holder is still let in.
    std::optional<AccessToken> check(std::string_view token) const;

    std::shared_ptr<Member> enter(const AccessToken& token, Member::Arrival arrival);
    /// For somebody whose connection to the door broke. Null: there is nothing to come back to.
    std::shared_ptr<Member> resume(const AccessToken& token, std::string_view sid, Member::Arrival arrival);

    /// To be called every few milliseconds while anybody is there.
    void tick(Time now);
    bool is_empty() const;

private:
    UdpPort& m_port;
    Certificate m_certificate;
    Secret<32> m_secret = Secret<32>::random();
    std::map<std::string, Room, std::less<>> m_rooms;
};

} // namespace velmo::forwarding
