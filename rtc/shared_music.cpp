#include "rtc/shared_music.h"

#include "rtc/sdp_sound.h"

namespace velmo::rtc {
namespace {

constexpr auto from_sender = "music-tx", from_receiver = "music-rx";

} // namespace

void SharedMusic::share(std::shared_ptr<LocalSound> sound, std::optional<std::string> app) {
    m_outgoing.clear();
    m_app = sound ? std::move(app) : std::nullopt;
    m_sound = std::move(sound);
    for (const auto& peer : m_receivers)
        send(peer);
}

void SharedMusic::set_receives(const std::string& peer, bool receives) {
    if (!receives)
        m_receivers.erase(peer);
    else if (m_receivers.insert(peer).second)
        send(peer);
}

void SharedMusic::send(const std::string& peer) {
    if (!m_sound)
        return;
    auto send_again = [this, peer](const PeerEvent& event) {
        const auto* ice = std::get_if<peer_event::IceState>(&event);
        if (ice && ice->state == peer_event::IceState::Failed)
            send(peer);
    };
    auto& link = m_outgoing[peer];
    link = m_open_link(peer, from_sender, {.tracks = {{m_sound}}, .edit_sdp = with_stereo}, send_again);
    link->limit(0, {.bits = 128'000});
    link->offer();
}

/// Each offer belongs to a new link.
void SharedMusic::receive(const std::string& peer, const SignalPayload& signal) {
    if (signal.channel == from_receiver) {
        if (const auto found = m_outgoing.find(peer); found != m_outgoing.end())
            found->second->receive(signal);
    } else if (signal.channel == from_sender) {
        auto& link = m_incoming[peer];
        if (!link.link || (signal.description && signal.description->type == "offer"))
            link = m_open_link(peer, from_receiver, {.edit_sdp = with_stereo}, [](const PeerEvent&) {});
        link->receive(signal);
    }
}

void SharedMusic::part(const std::string& peer) {
    m_receivers.erase(peer);
    m_incoming.erase(peer);
    m_outgoing.erase(peer);
}

void SharedMusic::clear() {
    m_receivers.clear();
    m_incoming.clear();
    m_outgoing.clear();
}

} // namespace velmo::rtc
