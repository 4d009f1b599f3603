#include "rtc/call_room.h"

namespace velmo::rtc {

CallRoom::CallRoom(Strand strand, const CallSetup& setup, CallListener report, Listener listener)
    : OnStrand(std::move(strand)), m_server(setup.server), m_room(setup.room), m_sponsor(setup.sponsor),
      m_settings(setup.link), m_report(std::move(report)), m_listener(std::move(listener)),
      m_return(m_strand) {}

void CallRoom::enter() {
    m_own_id = random_id();
    m_own_ids.insert(m_own_id);
    m_relays.clear();
    m_place = Place::Entering;
    auto listener = [weak = weak_from_this(), own_id = m_own_id](RoomEvent event, std::size_t) {
        if (const auto self = weak.lock())
            self->post([own_id, event = std::move(event)](CallRoom& room) {
                if (own_id != room.m_own_id || room.m_place == Place::Lost)
                    return;
                std::visit([&](const auto& content) { room.on(content); }, event);
                room.m_listener(event);
            });
    };
    m_signaling.emplace(m_strand.get_inner_executor(), m_server, m_room, m_own_id, std::move(listener),
                        JoinOptions{.sponsor = m_sponsor, .place_key = Secret<32>::random()}, m_settings);
    m_report(call_report::OwnId{m_own_id});
}

void CallRoom::leave() {
    m_ended = true;
    m_return.cancel();
    m_signaling.reset();
}

void CallRoom::hurry() {
    if (m_place == Place::Lost)
        run_after(m_return, Timer::duration::zero(), &CallRoom::enter);
}

std::vector<IceServer> CallRoom::ice_servers() const {
    std::vector<IceServer> servers{stun_server(m_server)};
    servers.insert(servers.end(), m_relays.begin(), m_relays.end());
    return servers;
}

/// Links from before a lost connection still work. They end once we are back; until then, the server would
/// treat what they send as signed with the wrong key.
void CallRoom::send(const std::string& peer, const SignalPayload& payload) {
    if (m_place == Place::Inside)
        m_signaling->send_signal(peer, payload);
}

void CallRoom::on(const room_event::State& event) {
    // The server may hold our lost connection for a minute, and with it our place. After that, somebody else
    // has it. Whoever only looks whether anybody is there also takes a place, but for a moment.
    const int most_refusals = m_was_welcomed ? 9 : 2; // with their pauses, more than a minute, or a second
    const bool is_lost =
        event.state == RoomState::Closed || (event.state == RoomState::Full && ++m_refusals < most_refusals);
    m_report(call_report::Link{is_lost ? RoomState::Connecting : event.state});
    if (!is_lost)
        return;
    m_place = Place::Lost;
    run_after(m_return, pause_after(m_attempts++), &CallRoom::enter);
}

void CallRoom::on(const room_event::Welcome&) {
    m_place = Place::Inside;
    m_was_welcomed = true;
    m_attempts = m_refusals = 0;
}

void CallRoom::on(const room_event::Relay& event) {
    const auto& [urls, username, credential] = event.credentials;
    m_relays = {{urls, username, credential}};
}

void CallRoom::on(const room_event::RelayOff&) { m_relays.clear(); }

void CallRoom::on(const room_event::RelayWarning& event) {
    m_report(call_report::Notice{event.reason, event.amount});
}

void CallRoom::on(const room_event::Error& event) {
    if (event.code == "auth" || event.code == "not_found")
        m_report(call_report::Refused{event.code});
}

} // namespace velmo::rtc
