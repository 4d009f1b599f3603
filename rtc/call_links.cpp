#include "core/log.h"
#include "core/statements.h"
#include "rtc/call_task.h"

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

constexpr int control = 0; ///< the channel for messages
/// The server lets four people in. Whatever it says, this PC doesn't connect to more than this.
constexpr std::size_t most_peers = 20;

} // namespace

/// Connects to everybody anew, including people from before a lost connection, to whom we could still talk
/// until now.
void CallTask::on(const room_event::Welcome& event) {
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
    if (m_room->is_own(event.from) || m_departed.contains(event.from))
        return;
    if (event.payload.channel)
        return m_music.receive(event.from, event.payload);
    meet(event.from);
    if (const auto found = m_peers.find(event.from); found != m_peers.end()) {
        if (event.payload.description)
            found->second.awaits_answer = false;
        found->second->receive(event.payload);
    }
}

void CallTask::on(const room_event::Relay&) {
    renew_ice_servers();
    for (auto& [peer, link] : m_peers)
        if (link.failed)
            restart(link);
}

void CallTask::on(const room_event::RelayOff&) { renew_ice_servers(); }

void CallTask::renew_ice_servers() {
    for (auto& [peer, link] : m_peers)
        link->set_ice_servers(m_room->ice_servers());
}

/// Connects to somebody unless that has already happened.
void CallTask::meet(const std::string& peer) {
    if (m_room->is_own(peer) || m_peers.contains(peer) || m_peers.size() >= most_peers)
        return;
    // The others treat the last video as the screen.
    const auto& media = m_setup.media;
    LinkConfig config{
        .channels = {{"ctrl", control}, m_files->meet(peer)},
        .tracks = {{media.microphone, "velmo"}, {media.camera, "velmo"}, {media.screen}},
    };
    auto listener = [this, peer](PeerEvent event) { on(peer, m_peers.at(peer), std::move(event)); };
    const auto link = open_link(peer, {}, std::move(config), std::move(listener));
    auto& added = m_peers.emplace(peer, Peer{link}).first->second;
    if (added->makes_offers())
        added->offer();
    if (media.screen->is_on())
        apply_screen(added);
    report(call_report::PeerSeen{peer});
}

void CallTask::part(const std::string& peer) {
    if (!m_departed.insert(peer).second)
        return;
    for (const auto kind : {SoundKind::Voice, SoundKind::Shared})
        m_sounds.remove(peer, kind);
    m_peers.erase(peer);
    m_music.part(peer);
    m_files->part(peer);
    for (const auto kind : {VideoKind::Camera, VideoKind::Screen}) {
        if (m_videos.remove(peer, kind))
            report(call_report::PeerVideo{peer, kind, false});
    }
    report(call_report::PeerLeft{peer});
}

void CallTask::close_links() {
    for (const auto& [peer, link] : m_peers)
        m_files->part(peer);
    m_sounds.clear();
    m_peers.clear();
    m_music.clear();
    m_videos.clear();
}

/// Deals with signals and sound; the listener gets everything else. Only the main link to somebody has no
/// channel.
CallLink CallTask::open_link(const std::string& peer, const std::optional<std::string>& channel,
                             LinkConfig config, CallLink::Listener listener) {
    config.own_id = m_room->own_id();
    config.peer_id = peer;
    config.ice_servers = m_room->ice_servers();
    auto handle = std::make_shared<const CallLink::Listener>(
        [this, peer, channel, listener = std::move(listener)](PeerEvent event) {
            if (auto* signal = std::get_if<peer_event::Signal>(&event)) {
                signal->payload.channel = channel;
                m_room->send(peer, signal->payload);
            } else if (auto* sound = std::get_if<peer_event::Sound>(&event)) {
                m_sounds.add(peer, channel ? SoundKind::Shared : SoundKind::Voice, std::move(sound->sound));
            } else {
                listener(std::move(event));
            }
        });
    auto pass =
        listen<PeerEvent, peer_event::Message>([weak = std::weak_ptr(handle)](CallTask&, PeerEvent event) {
            if (const auto handle = weak.lock())
                (*handle)(std::move(event));
        });
    return {std::make_shared<PeerLink>(std::move(config), std::move(pass)), std::move(handle)};
}

/// Looks for another path. Somebody who is away for a while would answer several offers at once, and the
/// first answer wouldn't fit the last offer.
void CallTask::restart(Peer& link) {
    if (link->makes_offers() && !std::exchange(link.awaits_answer, true))
        link->restart();
}

void CallTask::on(const std::string& peer, Peer& link, PeerEvent event) {
    using namespace peer_event;
    if (auto* video = std::get_if<peer_event::Video>(&event)) {
        m_videos.add(peer, video->kind, std::move(video->video));
    } else if (const auto* state = std::get_if<ChannelState>(&event); state && state->channel == control) {
        if (state->state == ChannelState::Open)
            greet(peer, link);
        else if (state->state == ChannelState::Closed && link.ready)
            take_end(peer);
    } else if (const auto* message = std::get_if<Message>(&event); message && message->channel == control) {
        std::visit([&](const auto& content) { hear(peer, link, content); },
                   read_call_message(message->content));
    } else if (const auto* ice = std::get_if<IceState>(&event)) {
        link.failed = ice->state == IceState::Failed || ice->state == IceState::Disconnected;
        if (link.failed)
            log::warn("velmo_rtc::call", "call: link to {}: {}", peer.substr(0, 4),
                      ice->state == IceState::Failed ? "no way leads there" : "interrupted");
        if (ice->state == IceState::Failed)
            restart(link);
    }
}

void CallTask::take_end(const std::string& peer) {
    part(peer);
    // They may have found the server again, and connect to everybody anew.
    m_room->hurry();
}

void CallTask::greet(const std::string& peer, Peer& link) {
    link.ready = true;
    m_files->begin(peer, link.link);
    report(call_report::PeerJoined{peer});
    report(call_report::Link{RoomState::Joined});
    tell(link, call_message::Caps{.music = true});
    if (m_setup.identity) {
        const auto [name, proof] =
            presence_proof(*m_setup.identity, m_setup.room.id, m_room->own_id(), peer, m_setup.name);
        tell(link, call_message::Who{name, proof.pub, proof.sig});
    }
    tell(link, call_message::Mic{m_setup.media.microphone->is_on()});
    if (m_setup.media.screen->is_on())
        tell(link, call_message::Screen{true});
    if (const auto music = m_music.announcement(); music.on)
        tell(link, music);
}

void CallTask::apply_screen(Peer& link) {
    auto limits = screen_limits(m_setup.quality);
    limits.active = !link.closed_screen;
    link->limit(screen_track, limits);
}

/// Makes a shared screen appear immediately and sharply, instead of after the seconds it takes to determine a
/// line's speed.
void CallTask::ramp_up_screen() {
    const auto expect = [this](std::optional<int> bits) {
        for (auto& [peer, link] : m_peers)
            link->expect_bits(bits);
    };
    const auto bits = std::min(*screen_limits(m_setup.quality).bits, 4'000'000);
    expect(bits);
    run_after(m_screen_ramp, 300ms, [=](CallTask& task) {
        if (task.m_setup.media.screen->is_on())
            expect(bits);
        task.run_after(task.m_screen_ramp, 1700ms, [=](CallTask&) { expect(std::nullopt); });
    });
}

} // namespace velmo::rtc
