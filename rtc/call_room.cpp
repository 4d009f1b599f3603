#include "rtc/call_task.h"

namespace velmo::rtc {

void CallTask::connect() {
    m_lost = m_in_room = false;
    auto listener = [weak = weak_from_this(), number = ++m_connection](RoomEvent event, std::size_t) {
        if (const auto self = weak.lock())
            self->post([number, event = std::move(event)](CallTask& task) mutable {
                task.on(number, std::move(event));
            });
    };
    m_signaling.emplace(
        m_strand.get_inner_executor(), m_setup.server, m_setup.room, m_own_id, std::move(listener),
        JoinOptions{.sponsor = m_setup.sponsor, .place_key = Secret<32>::random()}, m_setup.link);
    report(call_report::OwnId{m_own_id});
}

void CallTask::on(std::uint64_t connection, RoomEvent event) {
    if (connection == m_connection && !m_lost)
        std::visit([this](const auto& content) { on(content); }, event);
}

void CallTask::on(const room_event::State& event) {
    // The server may hold our lost connection for a minute, and with it our place. After that, somebody else
    // has it. Whoever only looks whether anybody is there also takes a place, but for a moment.
    const int most_refusals = m_welcomed ? 9 : 2; // with their pauses, more than a minute, or a second
    if (event.state == RoomState::Closed || (event.state == RoomState::Full && ++m_refusals < most_refusals))
        lose_connection();
    else
        report(call_report::Link{event.state});
}

/// Connects to everybody anew, including people from before a lost connection, to whom we could still talk
/// until now.
void CallTask::on(const room_event::Welcome& event) {
    m_in_room = m_welcomed = true;
    m_attempts = m_refusals = 0;
    for (const auto& [peer, link] : m_peers)
        report(call_report::PeerLeft{peer});
    close_links();
    m_departed.clear();
    for (const auto& peer : event.peers)
        meet(peer);
}

void CallTask::on(const room_event::PeerJoined& event) {
    m_departed.erase(event.peer);
    meet(event.peer);
}

void CallTask::on(const room_event::PeerLeft& event) { part(event.peer); }

void CallTask::on(const room_event::Signal& event) {
    if (is_own(event.from) || m_departed.contains(event.from))
        return;
    const auto& channel = event.payload.channel;
    if (channel == "music-tx") {
        take_music_signal(event.from, event.payload);
    } else if (channel == "music-rx") {
        if (const auto found = m_music_out.find(event.from); found != m_music_out.end())
            found->second.link->receive(event.payload);
    } else if (!channel) {
        meet(event.from);
        if (const auto found = m_peers.find(event.from); found != m_peers.end()) {
            if (event.payload.description)
                found->second.awaits_answer = false;
            found->second.link->receive(event.payload);
        }
    }
}

void CallTask::on(const room_event::Relay& event) {
    const auto& [urls, username, credential] = event.credentials;
    m_relays = {{urls, username, credential}};
    for (auto& [peer, link] : m_peers) {
        link.link->set_ice_servers(ice_servers());
        if (link.failed)
            restart(link);
    }
}

void CallTask::on(const room_event::RelayOff&) {
    m_relays.clear();
    for (auto& [peer, link] : m_peers)
        link.link->set_ice_servers(ice_servers());
}

void CallTask::on(const room_event::RelayWarning& event) {
    report(call_report::Notice{event.reason, event.amount});
}

void CallTask::on(const room_event::Error& event) {
    if (event.code == "auth" || event.code == "not_found")
        report(call_report::Refused{event.code});
}

void CallTask::lose_connection() {
    m_lost = true;
    report(call_report::Link{RoomState::Connecting});
    reconnect_after(pause_after(m_attempts++));
}

void CallTask::reconnect_after(Timer::duration wait) {
    m_reconnect.expires_after(wait);
    m_reconnect.async_wait([self = shared_from_this()](const boost::system::error_code& error) {
        if (!error && !self->m_ended)
            self->reconnect();
    });
}

/// Uses a new id, because the server may still show the old one to the others.
void CallTask::reconnect() {
    m_former_ids.insert(std::exchange(m_own_id, random_id()));
    m_relays.clear();
    connect();
}

/// Links from before a lost connection still work. They end once we are back; until then, the server would
/// treat what they send as signed with the wrong key.
void CallTask::send(const std::string& peer, LinkUse use, SignalPayload payload) {
    if (!m_in_room)
        return;
    if (use != LinkUse::Call)
        payload.channel = use == LinkUse::MusicOut ? "music-tx" : "music-rx";
    m_signaling->send_signal(peer, payload);
}

} // namespace velmo::rtc
