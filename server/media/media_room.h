#pragma once
#include "server/media/access_token.h"
#include "server/media/member.h"

#include <map>
#include <set>

namespace velmo::forwarding {

/// People who hear and see each other.
class Room {
public:
    /// What all rooms share.
    struct Ground {
        UdpPort& port;
        const Certificate& certificate;
        const TokenMint& mint;
        std::size_t most_people;
    };
    Room(std::string name, const Ground& ground);

    /// Lets somebody join, and return, until they are removed.
    void admit(const std::string& identity);
    bool admits(const std::string& identity) const { return m_guests.contains(identity); }
    void step_out(const std::string& identity);
    void send_away(const std::string& identity);
    void close(media::Leave::Reason reason);

    /// Anybody who is already there under the same identity has to leave. Returns null if the room is full.
    std::shared_ptr<Member> join(const std::string& identity, const std::string& name,
                                 Member::Arrival arrival);
    /// Continues the stay `sid` over a new signalling connection. Returns null if that stay has ended.
    std::shared_ptr<Member> resume(std::string_view identity, std::string_view sid, Member::Arrival arrival);
    void leave(Member& member, media::Leave::Reason reason);

    void announce(Member& changed);
    /// From now on, everybody else receives a track of this participant, unless it is hidden.
    void start(const Member& owner, PublishedTrack& track);
    void stop(const PublishedTrack& track);
    /// Passes a message from one participant to the others, or to those it names.
    void pass_message(Member& from, std::string_view label, std::string_view message);

    void renew_tokens();

    /// Call this every few milliseconds.
    void tick(Time now);
    bool is_empty() const { return m_members.empty(); }
    Member* find(std::string_view identity) const;

private:
    void tell(const media::Response& response);
    void remove_lost(Time now);
    bool make_place();
    void tell_speakers();

    std::string m_name;
    std::string m_sid;
    Ground m_ground;
    struct Guest {
        bool has_place = true; ///< also in the room on the account server
    };
    std::map<std::string, Guest, std::less<>> m_guests;
    std::vector<std::shared_ptr<Member>> m_members;
    std::set<std::string> m_speaking;
    Time m_last_speakers;
    Time m_last_tokens = Clock::now();
};

} // namespace velmo::forwarding
