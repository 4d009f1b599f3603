#include "rtc/server_call_task.h"

#include "core/ids.h"
#include "core/log.h"

#include <algorithm>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;
using media::TrackSource;

constexpr auto log_target = "velmo_rtc::server";

/// The prefix of a track's name if it carries the sound of a program; the program's name follows.
constexpr std::string_view shared_sound = "sound:";
constexpr std::string_view caption_topic = "caption";

SoundKind sound_kind_of(const media::Track& track) {
    return track.name.starts_with(shared_sound) ? SoundKind::Shared : SoundKind::Voice;
}

VideoKind kind_of(const media::Track& track) {
    return track.source == TrackSource::Screen ? VideoKind::Screen : VideoKind::Camera;
}

} // namespace

ServerCallTask::ServerCallTask(const boost::asio::any_io_executor& executor, ServerCallSetup setup,
                               CallListener listener)
    : OnStrand(boost::asio::make_strand(executor)), m_setup(std::move(setup)),
      m_listener(std::move(listener)), m_ticks(m_strand), m_reconnect(m_strand) {}

void ServerCallTask::start() {
    auto listener = [weak = weak_from_this()](MediaRoomEvent event) {
        if (const auto self = weak.lock(); self && !self->m_ended)
            std::visit([&](const auto& content) { self->on(content); }, event);
    };
    m_media = std::make_shared<MediaClient>(m_strand, m_setup.room, m_setup.link, std::move(listener));
    const auto& microphone = m_setup.media.microphone;
    m_media->publish({.name = "velmo-mic",
                      .source = TrackSource::Microphone,
                      .track = microphone,
                      .limits = {.bits = 24'000}});
    m_media->set_muted(TrackSource::Microphone, !microphone->is_on());
    camera_changed();
    if (m_setup.media.screen->is_on())
        publish_screen();
    report(call_report::Link{RoomState::Connecting});
    connect();
}

/// Releases everything on the strand where it was created.
void ServerCallTask::end() {
    if (std::exchange(m_ended, true))
        return;
    m_ticks.cancel();
    m_reconnect.cancel();
    m_media->leave();
    if (m_signaling)
        m_signaling->close();
    m_sounds.clear();
    m_videos.clear();
    m_setup.media = {nullptr, nullptr, nullptr};
}

void ServerCallTask::finish(CallReport why) {
    report(std::move(why));
    end();
}

// The user's actions

void ServerCallTask::set_microphone(bool on) {
    m_setup.media.microphone->set_on(on);
    m_media->set_muted(TrackSource::Microphone, !on);
}

void ServerCallTask::camera_changed() {
    const bool on = m_setup.media.camera->is_on();
    if (on && !m_media->publishes(TrackSource::Camera))
        m_media->publish({.name = "camera",
                          .source = TrackSource::Camera,
                          .track = m_setup.media.camera,
                          .limits = {.bits = 300'000, .frames = 15},
                          .width = 640,
                          .height = 480});
    m_media->set_muted(TrackSource::Camera, !on);
}

/// Each change of quality publishes the screen again.
void ServerCallTask::screen_changed(const ScreenQuality& quality) {
    m_setup.quality = quality;
    const bool on = m_setup.media.screen->is_on();
    m_media->unpublish(TrackSource::Screen);
    if (on)
        publish_screen();
    if (m_is_joined)
        report(call_report::PeerScreen{m_own_id, on});
}

void ServerCallTask::publish_screen() {
    const auto& quality = m_setup.quality;
    const auto even = [](int length) { return std::max(length & ~1, 2); };
    const int width = even(quality.rate == 5 ? 2560 : quality.size); // Text is sent at full size.
    m_media->publish({.name = "screen",
                      .source = TrackSource::Screen,
                      .track = m_setup.media.screen,
                      .limits = screen_limits(quality),
                      .width = width,
                      .height = even(width * 9 / 16)});
}

void ServerCallTask::watch(const std::string& peer, bool on) {
    m_media->set_wanted(peer, TrackSource::Screen, on);
}

void ServerCallTask::share_sound(std::shared_ptr<LocalSound> sound, const std::optional<std::string>& app) {
    m_media->unpublish(TrackSource::ScreenSound);
    if (sound)
        m_media->publish({.name = std::string(shared_sound) + app.value_or(""),
                          .source = TrackSource::ScreenSound,
                          .track = std::move(sound),
                          .limits = {.bits = 128'000},
                          .stereo = true});
}

void ServerCallTask::tell(const CallMessage& message) {
    m_media->send(std::string(caption_topic), write_call_message(message));
}

void ServerCallTask::lock(bool on) { ask({{"t", "call-lock"}, {"locked", on}}); }
void ServerCallTask::remove(const std::string& peer) { ask({{"t", "call-kick"}, {"peer", peer}}); }
void ServerCallTask::end_for_everyone() { ask({{"t", "call-end"}}); }

void ServerCallTask::ask(json::Object frame) {
    frame.set("rid", new_message_id());
    if (m_relation == Relation::Joined)
        m_signaling->send(frame);
    m_requests.push_back(std::move(frame));
}

// The room on the account server

void ServerCallTask::connect() {
    auto listener = [weak = weak_from_this(), number = ++m_connection](RoomEvent event, std::size_t) {
        if (const auto self = weak.lock())
            self->post([number, event = std::move(event)](ServerCallTask& task) {
                if (number == task.m_connection)
                    std::visit([&](const auto& content) { task.on(content); }, event);
            });
    };
    JoinOptions options{.host = m_setup.host, .media_server = true, .place_key = m_place_key};
    if (!m_setup.name.empty())
        options.name = m_setup.name;
    m_signaling.emplace(m_strand.get_inner_executor(), m_setup.server, m_setup.room, m_peer,
                        std::move(listener), std::move(options), m_setup.link);
}

void ServerCallTask::on(const room_event::State& event) {
    if (event.state == RoomState::Full)
        on(room_event::Error{"full"});
    else if (event.state == RoomState::Closed && m_relation == Relation::Joining)
        finish(call_report::Refused{"connect"});
    else if (event.state == RoomState::Closed) {
        log::info(log_target, "server call: the room socket dropped");
        lose_connection();
    }
}

void ServerCallTask::on(const room_event::MediaRoom& event) {
    if (m_relation == Relation::Joining)
        m_media->join(event.url, event.token);
    else
        m_media->renew(event.token);
    m_relation = Relation::Joined;
    m_attempts = 0;
    for (const auto& request : m_requests)
        m_signaling->send(request);
}

void ServerCallTask::on(const room_event::RoomClosed& event) { finish(call_report::Closed{event.reason}); }

void ServerCallTask::on(const room_event::CallWarning& event) {
    report(call_report::Notice{event.reason, event.amount});
}

void ServerCallTask::on(const room_event::CallAck& event) {
    const auto request = answered(event.frame.text("rid").value_or(""));
    if (request && request->text("t") == "call-lock")
        report(call_report::Locked{request->flag("locked").value_or(false)});
}

void ServerCallTask::on(const room_event::Error& event) {
    if (m_relation == Relation::Joining)
        return finish(call_report::Refused{event.code});
    if (m_relation == Relation::Joined) {
        log::info(log_target, "server call: {}", event.code);
        answered(event.request);
    } else if (event.code == "locked") {
        log::info(log_target, "server call: the room socket can't come back (locked)");
        m_relation = Relation::GivenUp; // The call continues without the room.
        ++m_connection;
        m_signaling->close();
    } else {
        log::debug(log_target, "server call: rejoining: {}", event.code);
        lose_connection();
    }
}

/// Removes and returns a pending request.
std::optional<json::Object> ServerCallTask::answered(std::string_view id) {
    const auto is_it = [&](const json::Object& request) { return request.text("rid") == id; };
    const auto found = std::ranges::find_if(m_requests, is_it);
    if (found == m_requests.end())
        return std::nullopt;
    auto request = std::move(*found);
    m_requests.erase(found);
    return request;
}

void ServerCallTask::lose_connection() {
    ++m_connection; // Events from the old connection are ignored.
    m_relation = Relation::Rejoining;
    run_after(m_reconnect, pause_after(m_attempts++), &ServerCallTask::connect);
}

// The room on the media server

void ServerCallTask::on(const media_room::Joined& event) {
    m_is_joined = true;
    m_own_id = event.identity;
    report(call_report::OwnId{m_own_id});
    report(call_report::Link{RoomState::Joined});
    tick();
}

void ServerCallTask::on(const media_room::Reconnecting& event) {
    report(call_report::Link{event.on ? RoomState::Connecting : RoomState::Joined});
}

void ServerCallTask::on(const media_room::Ended& event) {
    if (!event.was_joined) {
        log::warn(log_target, "server call: connect: {}", event.why);
        return finish(call_report::Refused{"connect"});
    }
    log::info(log_target, "server call: disconnected ({})", event.why);
    m_is_joined = false; // A timer event may already be queued.
    // If anybody knows why, it is the account server, which may say so a moment later.
    run_after(m_ticks, m_relation == Relation::Joined ? 1s : 0s,
              [](ServerCallTask& task) { task.finish(call_report::Closed{"disconnected"}); });
}

void ServerCallTask::on(const media_room::Came& event) {
    report(call_report::PeerJoined{event.identity});
    report(call_report::PeerName{event.identity, event.name});
}

void ServerCallTask::on(const media_room::Renamed& event) {
    report(call_report::PeerName{event.identity, event.name});
}

void ServerCallTask::on(const media_room::Left& event) { report(call_report::PeerLeft{event.identity}); }

void ServerCallTask::on(const media_room::TrackCame& event) {
    const auto& [peer, track, content] = event;
    if (const auto* video = std::get_if<std::shared_ptr<RemoteVideo>>(&content)) {
        m_videos.add(peer, kind_of(track), *video);
        m_videos.set_muted(peer, kind_of(track), track.muted);
        if (kind_of(track) == VideoKind::Screen)
            report(call_report::PeerScreen{peer, true});
        return;
    }
    if (sound_kind_of(track) == SoundKind::Shared) {
        const auto app = track.name.substr(shared_sound.size());
        report(call_report::PeerMusic{peer, true, app.empty() ? std::nullopt : std::optional(app)});
    } else {
        report(call_report::PeerMic{peer, !track.muted});
    }
    m_sounds.add(peer, sound_kind_of(track), std::get<std::shared_ptr<RemoteSound>>(content));
}

void ServerCallTask::on(const media_room::TrackMuted& event) {
    const auto& [peer, track] = event;
    if (track.type == media::TrackType::Video) {
        m_videos.set_muted(peer, kind_of(track), track.muted);
        report_videos();
    } else if (sound_kind_of(track) == SoundKind::Voice) {
        report(call_report::PeerMic{peer, !track.muted});
    }
}

void ServerCallTask::on(const media_room::TrackGone& event) {
    const auto& [peer, track] = event;
    if (track.type == media::TrackType::Video) {
        const auto kind = kind_of(track);
        if (kind == VideoKind::Screen)
            report(call_report::PeerScreen{peer, false});
        if (m_videos.remove(peer, kind))
            report(call_report::PeerVideo{peer, kind, false});
    } else {
        m_sounds.remove(peer, sound_kind_of(track));
        if (sound_kind_of(track) == SoundKind::Shared)
            report(call_report::PeerMusic{peer, false, {}});
    }
}

void ServerCallTask::on(const media_room::Speaking& event) {
    for (const auto& [peer, on] : event.changes)
        report(call_report::Speaking{peer, on});
}

void ServerCallTask::on(const media_room::Message& event) {
    log::debug(log_target, "server call: data {} from {} ({} bytes)", event.topic, event.identity,
               event.content.size());
    if (event.topic != caption_topic)
        return;
    const auto message = read_call_message(bytes_of(event.content));
    if (const auto* caption = std::get_if<call_message::Caption>(&message))
        report(call_report::Caption{event.identity, caption_tail(caption->text), caption->n, caption->final});
}

void ServerCallTask::tick() {
    if (!m_is_joined)
        return;
    report(call_report::Levels{m_setup.media.microphone->take_level(), m_sounds.take_levels()});
    report_videos();
    run_at(m_ticks, std::max(m_ticks.expiry() + 200ms, Timer::clock_type::now()), &ServerCallTask::tick);
}

void ServerCallTask::report_videos() {
    for (auto& change : m_videos.changes())
        report(std::move(change));
}

} // namespace velmo::rtc
