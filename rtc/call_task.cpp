#include "rtc/call_task.h"

#include "core/ids.h"
#include "core/log.h"
#include "core/statements.h"
#include "core/text.h"
#include "net/queue.h"

#include <boost/asio/co_spawn.hpp>

#include <algorithm>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

constexpr auto log_target = "velmo_rtc::call";
constexpr int control = 0;              ///< the channel for messages
constexpr std::size_t screen_track = 2; ///< after the microphone and the camera
/// The server lets four people in. Whatever it says, this PC doesn't connect to more than this.
constexpr std::size_t most_peers = 20;

} // namespace

CallTask::CallTask(const boost::asio::any_io_executor& executor, CallSetup setup, CallListener listener)
    : OnStrand(boost::asio::make_strand(executor)), m_setup(std::move(setup)),
      m_listener(std::move(listener)),
      m_room(std::make_shared<CallRoom>(m_strand, m_setup, m_listener,
                                        [this](const RoomEvent& event) {
                                            std::visit([this](const auto& content) { on(content); }, event);
                                        })),
      m_files(std::make_shared<CallFiles>(m_strand, m_setup, m_room, m_listener,
                                          [this](const call_message::FileMeta& file) { tell_all(file); })),
      m_music([this](const std::string& peer, const std::string& channel, LinkConfig config,
                     CallLink::Listener listener) {
          return open_link(peer, channel, std::move(config), std::move(listener));
      }),
      m_ticks(m_strand), m_screen_ramp(m_strand) {}

void CallTask::start() {
    m_room->enter();
    m_ticks.expires_after(Timer::duration::zero());
    tick();
}

/// Releases everything on the strand where it was created.
void CallTask::end() {
    m_ended = true;
    m_ticks.cancel();
    m_screen_ramp.cancel();
    close_links();
    m_room->leave();
    m_files->end();
    m_music.share(nullptr, {});
    m_setup.media = {nullptr, nullptr, nullptr};
}

void CallTask::set_microphone(bool on) {
    m_setup.media.microphone->set_on(on);
    tell_all(call_message::Mic{on});
}

void CallTask::write(const std::string& text) {
    const call_message::Chat chat{random_id(), text, now_ms()};
    tell_all(chat);
    report(call_report::Chat{m_room->own_id(), chat.id, text, chat.ts});
}

void CallTask::share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app) {
    m_music.share(std::move(sound), std::move(app));
    tell_all(m_music.announcement());
}

void CallTask::watch(const std::string& peer, bool on) {
    if (const auto found = m_peers.find(peer); found != m_peers.end())
        tell(found->second, call_message::Watch{on});
}

void CallTask::tick() {
    call_report::Levels levels{m_setup.media.microphone->take_level(), m_sounds.take_levels()};
    m_files->give_way_to_voices(levels);
    report(std::move(levels));
    constexpr unsigned log_every = 10;
    if (++m_tick_count % log_every == 0 && log::sink().wants(log::Level::Trace, log_target))
        for (const auto& [peer, link] : m_peers)
            link->log_sound();
    for (auto& change : m_videos.changes())
        report(std::move(change));
    run_at(m_ticks, std::max(m_ticks.expiry() + 200ms, Timer::clock_type::now()), &CallTask::tick);
}

// The people in the room, and the links to them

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
        if (state->state == ChannelState::Open) {
            greet(peer, link);
        } else if (state->state == ChannelState::Closed && link.ready) {
            part(peer);
            m_room->hurry(); // They may have found the server again, and connect to everybody anew.
        }
    } else if (const auto* message = std::get_if<Message>(&event); message && message->channel == control) {
        std::visit([&](const auto& content) { hear(peer, link, content); },
                   read_call_message(message->content));
    } else if (const auto* ice = std::get_if<IceState>(&event)) {
        link.failed = ice->state == IceState::Failed || ice->state == IceState::Disconnected;
        if (link.failed)
            log::warn(log_target, "call: link to {}: {}", peer.substr(0, 4),
                      ice->state == IceState::Failed ? "no way leads there" : "interrupted");
        if (ice->state == IceState::Failed)
            restart(link);
    }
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

// What people tell each other

void CallTask::tell(const Peer& link, const CallMessage& message) {
    if (link.ready)
        link->send_text(control, write_call_message(message));
}

void CallTask::tell_all(const CallMessage& message) {
    for (const auto& [peer, link] : m_peers)
        tell(link, message);
}

void CallTask::hear(const std::string& peer, Peer&, const call_message::Chat& message) {
    report(call_report::Chat{peer, message.id, message.text, message.ts});
}

void CallTask::hear(const std::string& peer, Peer&, const call_message::Screen& message) {
    m_videos.forget_picture(peer, VideoKind::Screen);
    report(call_report::PeerScreen{peer, message.on});
}

void CallTask::hear(const std::string& peer, Peer& link, const call_message::Watch& message) {
    if (message.on != link.closed_screen)
        return;
    link.closed_screen = !message.on;
    apply_screen(link);
    report(call_report::PeerWatch{peer, message.on});
}

void CallTask::hear(const std::string& peer, Peer&, const call_message::Caps& message) {
    m_music.set_receives(peer, message.music.value_or(false));
}

void CallTask::hear(const std::string& peer, Peer&, const call_message::Music& message) {
    if (!message.on) {
        m_sounds.remove(peer, SoundKind::Shared);
        m_music.stop_receiving(peer);
    }
    report(call_report::PeerMusic{peer, message.on, message.app});
}

void CallTask::hear(const std::string& peer, Peer&, const call_message::Mic& message) {
    report(call_report::PeerMic{peer, message.on});
}

void CallTask::hear(const std::string& peer, Peer&, const call_message::Caption& message) {
    report(call_report::Caption{peer, caption_tail(message.text), message.n, message.final});
}

void CallTask::hear(const std::string& peer, Peer&, const call_message::FileMeta& message) {
    m_files->receive(peer, message);
}

/// The account is derived from the key, so somebody who proves that they have the key can't claim another
/// account.
void CallTask::hear(const std::string& peer, Peer& link, const call_message::Who& message) {
    if (link.verified)
        return; // Each new account would be remembered.
    const auto statement = presence_statement(m_setup.room.id, peer, m_room->own_id(), message.name);
    const auto key = verify_statement({message.pub, message.sig}, statement);
    if (!key)
        return log::debug(log_target, "call: {} said who it is, but the proof doesn't hold",
                          peer.substr(0, 4));
    link.verified = true;
    report(call_report::PeerVerified{peer, account_id(*key), text::clip(message.name, 64)});
}

// Shared screens

/// Somebody who closed our last screen sees the next one. A different quality doesn't make it another screen.
void CallTask::screen_changed(const ScreenQuality& quality) {
    m_setup.quality = quality;
    const bool on = m_setup.media.screen->is_on();
    const bool goes_on = std::exchange(m_shares_screen, on) && on;
    for (auto& [peer, link] : m_peers) {
        link.closed_screen &= goes_on;
        if (on)
            apply_screen(link);
    }
    if (on)
        ramp_up_screen();
    tell_all(call_message::Screen{on});
    report(call_report::PeerScreen{m_room->own_id(), on});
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

boost::asio::awaitable<std::map<std::string, PeerStats>> CallTask::stats(std::shared_ptr<CallTask> task) {
    co_return co_await boost::asio::co_spawn(task->m_strand, task->stats(), boost::asio::use_awaitable);
}

/// Rates are the difference between two counts, so newcomers are counted for the first time here.
boost::asio::awaitable<std::map<std::string, PeerStats>> CallTask::stats() {
    std::vector<std::string> all, unknown;
    for (const auto& [peer, link] : m_peers) {
        all.push_back(peer);
        if (!m_stats.knows(peer))
            unknown.push_back(peer);
    }
    if (!unknown.empty()) {
        CallStats::Time now = net::Clock::now();
        m_stats.begin(co_await count(std::move(unknown)), now);
        co_await net::sleep_for(400ms);
    }
    auto counts = co_await count(std::move(all));
    const bool shares = m_setup.media.screen && m_setup.media.screen->is_on();
    co_return m_stats.update(std::move(counts), shares ? screen_limits(m_setup.quality).bits : std::nullopt,
                             net::Clock::now());
}

/// Leaves out people who have gone by then.
boost::asio::awaitable<std::map<std::string, LinkCount>> CallTask::count(std::vector<std::string> peers) {
    std::map<std::string, LinkCount> counts;
    for (const auto& peer : peers) {
        const auto found = m_peers.find(peer);
        if (found == m_peers.end())
            continue;
        const bool closed = found->second.closed_screen;
        const bool outgoing = m_setup.media.screen->is_on() && !closed;
        const auto counted = std::make_shared<net::Queue<LinkCount>>(m_strand);
        found->second->count(outgoing ? std::optional(screen_track) : std::nullopt,
                             m_videos.arrives(peer, VideoKind::Screen),
                             [weak = std::weak_ptr(counted)](LinkCount count) {
                                 if (const auto awaited = weak.lock())
                                     awaited->push(std::move(count));
                             });
        if (auto count = co_await counted->pop_until(net::Clock::now() + 2s)) {
            count->closed = closed;
            counts[peer] = std::move(*count);
        }
    }
    co_return counts;
}

} // namespace velmo::rtc
