#include "core/log.h"
#include "core/statements.h"
#include "core/text.h"
#include "rtc/call_task.h"

#include <algorithm>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

constexpr int control = 0;
constexpr auto log_target = "velmo_rtc::call";

} // namespace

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

} // namespace velmo::rtc
