#include "rtc/call_task.h"

#include "core/ids.h"

namespace velmo::rtc {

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

std::shared_ptr<Video> CallTask::video(std::string_view peer, VideoKind kind) const {
    return m_videos.find(peer, kind);
}

} // namespace velmo::rtc
