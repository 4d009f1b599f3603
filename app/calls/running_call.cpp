#include "app/calls/running_call.h"

#include "app/calls/call_texts.h"
#include "app/locale/texts.h"
#include "app/model/report.h"
#include "app/model/window_thread.h"
#include "core/ids.h"
#include "core/log.h"
#include "messenger/files.h"

#include <QClipboard>
#include <QGuiApplication>

#include <cmath>

namespace velmo {

RunningCall::RunningCall(AppModel& app, const Call& call, bool scripted)
    : m_app(&app), m_scripted(scripted), m_tiles(app.account(), app.my_name()), m_stage(app.messenger()),
      m_videos([&app](const std::string& peer, VideoKind kind) {
          return views::call_video(app.messenger(), peer, kind);
      }),
      m_chat(app, scripted), m_screen_share(app, scripted), m_sound_share(app), m_devices(app) {
    m_notice_time.setSingleShot(true);
    m_notice_time.setInterval(std::chrono::seconds(5));
    connect(&m_notice_time, &QTimer::timeout, this, [this] {
        m_notice.clear();
        Q_EMIT noticeChanged();
    });
    m_chat_pause.setSingleShot(true);
    m_chat_pause.setInterval(std::chrono::milliseconds(50));
    connect(&m_chat_pause, &QTimer::timeout, this, &RunningCall::read_chat);
    connect(&m_chat, &CallChat::told, this, &RunningCall::tell);
    connect(&m_screen_share, &ScreenShare::told, this, &RunningCall::tell);
    connect(&m_sound_share, &SoundShare::told, this, &RunningCall::tell);
    connect(&app, &AppModel::chatsChanged, this, &RunningCall::show_state);
    follow_events();
    show(call);
    read_chat();
}

/// Calls back for each event of one type that is about this call.
template <class Event, class Callback> void RunningCall::follow(Callback callback) {
    m_app->follow(this, [this, callback = std::move(callback)](const Event& event) {
        if (event.call == m_call.id)
            callback(event);
    });
}

/// Follows the events that change more than the call's record. The owner of this object reads the record
/// itself.
void RunningCall::follow_events() {
    follow<events::Levels>([this](const auto& levels) { m_tiles.on(levels); });
    follow<events::Speaking>([this](const auto& speaking) { m_tiles.on(speaking); });
    follow<events::Caption>([this](const auto& caption) { m_tiles.on(caption); });
    follow<events::MediaChanged>([this](const auto& media) { m_stage.on(media); });
    follow<events::Watching>([this](const auto& watching) { m_screen_share.on(watching); });
    follow<events::CallNotice>([this](const auto& notice) { on(notice); });
    follow<events::CallChat>([this](const auto&) { read_chat_soon(); });
    follow<events::CallFile>([this](const auto&) { read_chat_soon(); });
}

void RunningCall::show(const Call& call) {
    m_call = call;
    m_tiles.show_call(call);
    m_chat.show_names(call);
    m_screen_share.show_call(call);
    m_stage.show_call(call);
    show_state();
}

void RunningCall::read_chat_soon() {
    if (!m_chat_pause.isActive())
        m_chat_pause.start();
}

void RunningCall::read_chat() {
    m_chat.show(views::call_chat(m_app->messenger()), views::call_files(m_app->messenger()));
}

void RunningCall::show_state() {
    const std::string& chat = m_call.conversation ? *m_call.conversation : m_call.voice_channel.value_or("");
    const ChatEntry* entry = m_app->chat(chat);
    CallState state;
    state.title = entry ? one_line(entry->title) : "Call";
    state.chat = QString::fromStdString(chat);
    state.link = QString::fromStdString(m_call.link);
    state.connected_at = static_cast<double>(m_call.connected_at.value_or(0));
    state.others = static_cast<int>(m_call.members.size());
    if (m_call.members.size() == 1)
        state.other = m_tiles.rows().back().name;
    state.on_air = m_call.connected_at && !m_call.members.empty();
    state.calling = m_call.outgoing && !m_call.connected_at;
    state.deserted = m_call.connected_at && m_call.members.empty() && !m_call.voice_channel &&
                     (!m_call.conversation || conversation_kind(*m_call.conversation) == ChatKind::Group);
    state.server = m_call.server;
    state.voice_channel = m_call.voice_channel.has_value();
    state.in_chat = m_call.conversation.has_value();
    state.host = m_call.host;
    state.locked = m_call.locked;
    state.reconnecting = m_call.reconnecting;
    state.mic = m_call.mic;
    state.lacks_microphone = m_call.lacks_microphone;
    state.camera = m_call.camera;
    state.screen = m_call.shared_screen.has_value();
    state.shares_window = m_call.shared_screen && m_call.shared_screen->starts_with("window:");
    state.sound = m_call.sound;
    state.sound_app = one_line(m_call.sound_app.value_or(""));
    if (state == m_state)
        return;
    m_state = std::move(state);
    Q_EMIT stateChanged();
}

void RunningCall::on(const events::CallNotice& notice) {
    if (const QString loss = call_texts::loss(notice.reason); !loss.isEmpty()) {
        if (m_scripted)
            report({{"call-lost", notice.reason}});
        tell(loss);
        return;
    }
    m_warning = call_texts::warning(notice.reason, notice.amount.value_or(0), m_call.server);
    Q_EMIT warningChanged();
}

void RunningCall::tell(const QString& text) {
    m_notice = text;
    m_notice_time.start();
    Q_EMIT noticeChanged();
}

void RunningCall::setMicrophone(bool on) { operations::set_microphone(m_app->messenger(), on); }

void RunningCall::setCamera(bool on) {
    if (m_camera_busy)
        return;
    m_camera_busy = true;
    Q_EMIT cameraBusyChanged();
    when_done(operations::set_camera(m_app->messenger(), on), this, [this](const Result<>& set) {
        m_camera_busy = false;
        Q_EMIT cameraBusyChanged();
        if (set)
            return;
        log::warn("velmo::call", "camera: {}", set.error().message());
        tell(call_texts::camera_failure(set.error()));
    });
}

void RunningCall::setLocked(bool locked) { operations::lock_call(m_app->messenger(), locked); }

void RunningCall::leave() { operations::leave_call(m_app->messenger()); }

/// The server ends the call for everyone. In case the request doesn't reach it, the user leaves after five
/// seconds anyway, so that microphone and camera turn off.
void RunningCall::endForEveryone() {
    operations::end_call_for_everyone(m_app->messenger());
    QTimer::singleShot(std::chrono::seconds(5), this, &RunningCall::leave);
}

void RunningCall::remove(const QString& peer) {
    operations::remove_from_call(m_app->messenger(), peer.toStdString());
}

void RunningCall::setVolume(const QString& peer, double volume) {
    operations::set_volume(m_app->messenger(), peer.toStdString(), static_cast<float>(volume));
    report_volume(peer, false, volume);
}

void RunningCall::setSoundVolume(const QString& peer, double volume) {
    operations::set_sound_volume(m_app->messenger(), peer.toStdString(), static_cast<float>(volume));
    report_volume(peer, true, volume);
}

void RunningCall::report_volume(const QString& peer, bool sound, double volume) const {
    if (m_scripted)
        report({{"volume", json::Object{{"id", peer.toStdString()},
                                        {"sound", sound},
                                        {"value", std::round(volume * 100) / 100}}}});
}

bool RunningCall::savesFilesOf(const QString& account) const {
    return views::saves_files_of(m_app->messenger(), account.toStdString());
}

void RunningCall::saveFilesOf(const QString& account, bool on) {
    operations::set_saves_files_of(m_app->messenger(), account.toStdString(), on);
}

void RunningCall::copyLink() { QGuiApplication::clipboard()->setText(m_state.link); }

QString RunningCall::nameOf(const QString& peer) const {
    const CallTile* tile = m_tiles.find(peer);
    return tile ? tile->name : "Guest";
}

QString RunningCall::lengthAt(double time) const {
    return call_texts::length(static_cast<std::int64_t>(time - m_state.connected_at));
}

} // namespace velmo
