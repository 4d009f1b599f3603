#pragma once
#include "rtc/direct_call.h"
#include "rtc/on_strand.h"
#include "rtc/peer_link.h"
#include "rtc/signaling.h"

#include <set>

namespace velmo::rtc {

/// Our place in the room on the account server where the people in a direct call find each other. Whenever
/// the connection is lost, we come back with a new id, because the server may still show the old one to the
/// others.
///
/// Must be used on the strand of the call, which is also where both listeners are called.
class CallRoom : public OnStrand<CallRoom> {
public:
    using Listener = std::function<void(const RoomEvent&)>;

    /// `report` is told how the connection is, `listener` everything that happens in the room.
    CallRoom(Strand strand, const CallSetup& setup, CallListener report, Listener listener);

    void enter();
    void leave();
    /// Doesn't wait any longer if the connection was lost.
    void hurry();

    const std::string& own_id() const { return m_own_id; }
    /// Includes the ids that we had before.
    bool is_own(const std::string& id) const { return m_own_ids.contains(id); }
    std::vector<IceServer> ice_servers() const;
    /// Sends nothing until we are in the room (again).
    void send(const std::string& peer, const SignalPayload& payload);

private:
    void on(const room_event::State& event);
    void on(const room_event::Welcome& event);
    void on(const room_event::Relay& event);
    void on(const room_event::RelayOff& event);
    void on(const room_event::RelayWarning& event);
    void on(const room_event::Error& event);
    template <class Other> void on(const Other&) {}

    const std::string m_server;
    const Room m_room;
    const JoinProof m_sponsor;
    const LinkSettings m_settings;
    const CallListener m_report;
    const Listener m_listener;

    std::string m_own_id; ///< different for each connection
    std::set<std::string> m_own_ids;
    std::vector<IceServer> m_relays;
    std::optional<Signaling> m_signaling;
    enum class Place : std::uint8_t { Entering, Inside, Lost };
    Place m_place = Place::Entering;
    bool m_was_welcomed = false; ///< at least once
    int m_attempts = 0;
    int m_refusals = 0; ///< in a row, because the call is full
    Timer m_return;
};

} // namespace velmo::rtc
