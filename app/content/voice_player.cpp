#include "app/content/voice_player.h"

#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "core/log.h"
#include "messenger/files.h"
#include "platform/sound/player.h"

#include <algorithm>
#include <cmath>

namespace velmo {

VoicePlayer::VoicePlayer() {
    m_ticker.setInterval(std::chrono::milliseconds(200));
    connect(&m_ticker, &QTimer::timeout, this, &VoicePlayer::look);
}

void VoicePlayer::set_app(AppModel& app) {
    m_app = &app;
    const auto fall_silent = [this] {
        forget_wanted();
        stop();
    };
    // Once the account is closed, nobody could stop the playback.
    connect(&app, &AppModel::leaving, this, fall_silent);
    // Otherwise it would drown whoever has called, and they would hear it as well.
    app.follow(this, [fall_silent](const events::CallConnected&) { fall_silent(); });
}

std::optional<double> VoicePlayer::position_of(const QString& file) const {
    if (file == m_playing)
        return m_position;
    const auto stopped = m_stopped.find(file);
    return stopped == m_stopped.end() ? std::nullopt : std::optional(*stopped);
}

void VoicePlayer::toggle(const ChatFile& file) {
    const QString wanted = std::exchange(m_wanted, {});
    if (file.can_be_fetched()) {
        operations::fetch_file(m_app->messenger(), file.view().id);
    } else if (file.is_here()) {
        look();
        if (file.id() == m_playing)
            stop();
        else if (file.id() != wanted) // A second click cancels the first.
            open(file.id());
    }
}

void VoicePlayer::open(const QString& file) {
    m_wanted = file;
    when_done(views::voice_note(m_app->messenger(), file.toStdString(), m_stopped.value(file)), this,
              [this, file](Result<VoiceNote> note) {
                  if (file != m_wanted)
                      return;
                  m_wanted.clear();
                  if (note)
                      play(file, std::move(*note));
                  else
                      Q_EMIT failed();
              });
}

void VoicePlayer::play(const QString& file, VoiceNote note) {
    log::info("velmo::chat", "voice note {}: {:.1f} s", file.toStdString(), note.length);
    Q_EMIT opened(file, note.length);
    m_lengths[file] = note.length;
    if (sound_player().play_note(file.toStdString(), std::move(note.sound), note.position, note.length))
        m_stopped.remove(file);
    m_ticker.start();
    look();
}

void VoicePlayer::stop() {
    if (m_playing.isEmpty())
        return;
    if (const auto note = sound_player().voice_note(); note && note->file == m_playing.toStdString()) {
        m_stopped[m_playing] = note->position;
        sound_player().stop_note();
    }
    look();
}

void VoicePlayer::look() {
    const auto note = sound_player().voice_note();
    m_playing = note && !note->failed ? QString::fromStdString(note->file) : QString();
    m_position = note ? note->position : 0;
    if (m_playing.isEmpty())
        m_ticker.stop();
    Q_EMIT changed();
    if (note && note->failed)
        Q_EMIT failed();
}

void VoiceProgress::set_player(VoicePlayer* player) {
    m_player = player;
    connect(player, &VoicePlayer::changed, this, &VoiceProgress::changed);
    Q_EMIT changed();
}

void VoiceProgress::set_file(const QVariant& file) {
    m_file = file.value<ChatFile>();
    Q_EMIT changed();
}

std::optional<double> VoiceProgress::position() const {
    return m_player && m_file.message ? m_player->position_of(m_file.id()) : std::nullopt;
}

/// The length that the sender gave, or else the one found when the note was opened.
double VoiceProgress::length() const {
    if (!m_file.message)
        return 0;
    return m_file.duration() > 0 || !m_player ? m_file.duration() : m_player->length_of(m_file.id());
}

bool VoiceProgress::is_playing() const {
    return m_player && m_file.message && m_player->playing() == m_file.id();
}

QString VoiceProgress::time() const {
    const auto where = position();
    // The length that the sender gave may be wrong.
    const QString all = format_length(std::max(length(), where.value_or(0)));
    return where ? format_length(*where) + " / " + all : all;
}

double VoiceProgress::fraction() const {
    const auto where = position();
    return where ? std::clamp(*where / std::max(length(), 0.1), 0., 1.) : -1;
}

} // namespace velmo
