#pragma once
#include "server/media/member.h"

#include <set>

namespace velmo::forwarding {

/// People who hear and see each other.
class Room {
public:
    Room(std::string name, UdpPort& port, const Certificate& certificate);
    ~Room();

    /// Whoever is let in may join, and come back, until they are sent away.
    void admit(const std::string& identity) { m_admitted.insert(identity); }
    bool admits(const std::string& identity) const { return m_admitted.contains(identity); }
    void send_away(const std::string& identity);

    /// Who is there under the same identity already has to go.
    std::shared_ptr<Member> join(const std::string& identity, const std::string& name,
                                 Member::Arrival arrival);
    /// The stay that SID names goes on over a new connection to the door. Null when it is over.
    std::shared_ptr<Member> resume(std::string_view identity, std::string_view sid, Member::Arrival arrival);
    void leave(Member& member, media::Leave::Reason reason);

    void announce(Member& changed);
    void change_tracks(Member& member, const std::vector<PublishedTrack*>& started,
                       const std::vector<std::unique_ptr<PublishedTrack>>& ended);
    /// A message from one member to the others, or to those whom it names.
    void pass_message(const Member& from, std::string_view label, std::string_view message);

    /// To be called every few milliseconds.
    void tick(Time now);
    bool is_empty() const { return m_members.empty(); }

private:
    void tell(const media::Response& response);
    void remove_lost(Time now);
    void tell_speakers();

    std::string m_name;
    std::string m_sid;
    UdpPort& m_port;
    const Certificate& m_certificate;
    std::set<std::string, std::less<>> m_admitted;
    std::vector<std::shared_ptr<Member>> m_members;
    std::set<std::string> m_speaking;
    Time m_last_speakers;
};

} // namespace velmo::forwarding
