#include "rtc/call_task.h"
#include "rtc/sdp_sound.h"

namespace velmo::rtc {

/// Shared sound uses separate links, because it needs a different quality than voices.
void CallTask::share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app) {
    m_music_out.clear();
    m_music.reset();
    if (sound)
        m_music = {std::move(sound), std::move(app)};
    tell_all(call_message::Music{m_music.has_value(), m_music ? m_music->app : std::nullopt});
    for (const auto& [peer, link] : m_peers)
        send_music(peer);
}

/// Sends shared sound to somebody who supports it and isn't receiving it yet.
void CallTask::send_music(const std::string& peer) {
    const auto found = m_peers.find(peer);
    if (!m_music || m_music_out.contains(peer) || found == m_peers.end() || !found->second.takes_music)
        return;
    auto link = open_link(peer, LinkUse::MusicOut, {.tracks = {{m_music->sound}}, .edit_sdp = with_stereo});
    link->limit(0, {.bits = 128'000});
    link->offer();
    m_music_out[peer] = {m_last_link, std::move(link)};
}

/// Each offer belongs to a new link.
void CallTask::take_music_signal(const std::string& peer, SignalPayload payload) {
    if (payload.description && payload.description->type == "offer")
        m_music_in.erase(peer);
    auto found = m_music_in.find(peer);
    if (found == m_music_in.end()) {
        auto link = open_link(peer, LinkUse::MusicIn, {.edit_sdp = with_stereo});
        found = m_music_in.emplace(peer, Link{m_last_link, std::move(link)}).first;
    }
    found->second.link->receive(std::move(payload));
}

} // namespace velmo::rtc
