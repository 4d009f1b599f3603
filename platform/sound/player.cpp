/*
 * Keeps the one sound that the program plays at a time and hands its source to a sound server. The
 * public methods take m_lock and the private ones rely on it being held, because the mutex can't
 * be locked twice. m_what says who occupies the player, and each new sound passes through start(),
 * which first lets go of the old one. For muted use, a silent server replaces the real one and
 * only keeps the time.
 */
#include "platform/sound/player.h"

#include "core/log.h"

namespace velmo {
namespace {

constexpr auto component = "velmo::sound";

/// Takes as long as the real sound. Each query reads the source up to the current position.
class SilentPlayback final : public Playback {
public:
    explicit SilentPlayback(std::unique_ptr<SoundSource> source) : m_source(std::move(source)) {}

    State state() override {
        // The number of samples that would have been heard by now: 8000 after 0.5 s at a rate of
        // 16000.
        const auto due = heard().count() * m_source->rate();
        while (!m_at_end && static_cast<double>(m_read) <= due) {
            Samples piece;
            m_at_end = !m_source->read(piece);
            m_read += piece.size();
        }
        // The source is read ahead by up to a piece, so its end alone isn't enough: the time of
        // the last sample must have come too.
        return m_at_end && static_cast<double>(m_read) <= due ? State::Ended : State::Playing;
    }
    std::chrono::duration<double> heard() override { return std::chrono::steady_clock::now() - m_start; }

private:
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
    const std::unique_ptr<SoundSource> m_source;
    std::size_t m_read = 0;
    bool m_at_end = false;
};

class SilentServer final : public SoundServer {
public:
    std::unique_ptr<Playback> play(std::unique_ptr<SoundSource> source) override {
        return std::make_unique<SilentPlayback>(std::move(source));
    }
    std::expected<std::unique_ptr<Listening>, std::string> listen(const std::optional<std::string>&, Listener,
                                                                  const std::stop_token&) override {
        return std::unexpected("no microphone");
    }
};

} // namespace

void SoundPlayer::play_silently(std::function<void(const std::string&)> tell) {
    // Static, because m_server keeps only a plain pointer to it.
    static SilentServer server;
    const std::lock_guard lock(m_lock);
    stop();
    m_server = &server;
    m_tell = std::move(tell);
}

void SoundPlayer::play(OwnSound sound) {
    const std::lock_guard lock(m_lock);
    const std::string name(name_of(sound));
    if (sound == OwnSound::Message && is_busy())
        return log::info(component, "{} skipped: something else is playing", name);
    start(What::Sound, name, make_sound(sound));
    tell(name);
}

void SoundPlayer::ring(OwnSound sound) {
    const std::lock_guard lock(m_lock);
    const std::string name(name_of(sound));
    // Asking again for the same ringtone lets it go on instead of starting it over.
    if (m_what == What::Ring && m_name == name)
        return;
    start(What::Ring, name, make_sound(sound, Repeat::OverAndOver));
    tell(name + " (over and over)");
}

void SoundPlayer::stop_ring() {
    const std::lock_guard lock(m_lock);
    if (m_what != What::Ring)
        return;
    stop();
    // stop() leaves m_name untouched, so it can still be told here.
    tell(m_name + ": stopped");
}

bool SoundPlayer::play_note(std::string file, std::unique_ptr<SoundSource> source, double position,
                            double length) {
    const std::lock_guard lock(m_lock);
    if (m_what == What::Ring)
        return false;
    start(What::Note, std::move(file), std::move(source));
    m_offset = position;
    m_length = length;
    tell(fmt::format("voice note {} from {:.1f} s of {:.1f} s", m_name, position, length));
    return true;
}

void SoundPlayer::stop_note() {
    const std::lock_guard lock(m_lock);
    if (m_what != What::Note)
        return;
    stop();
    tell("voice note " + m_name + ": stopped");
}

std::optional<PlayingNote> SoundPlayer::voice_note() {
    const std::lock_guard lock(m_lock);
    if (m_what != What::Note)
        return {};
    // Filled in before stop() takes the playback away. A note started at 12 s of which 3 s were
    // heard is at 15 s.
    PlayingNote note{.file = m_name, .position = m_offset + m_playback->heard().count(), .length = m_length};
    const auto state = m_playback->state();
    note.failed = state == Playback::State::Failed;
    // After this, m_what is Nothing, so the next query returns nothing and a failure is reported
    // only once.
    if (note.failed || state == Playback::State::Ended)
        stop();
    return state == Playback::State::Ended ? std::nullopt : std::optional(note);
}

/// A sound that couldn't be played doesn't hold up others.
bool SoundPlayer::is_busy() {
    if (m_what == What::Nothing)
        return false;
    const auto state = m_playback->state();
    // A ringtone counts as busy even if its playback has failed.
    return m_what == What::Ring || state == Playback::State::Starting || state == Playback::State::Playing;
}

void SoundPlayer::start(What what, std::string name, std::unique_ptr<SoundSource> source) {
    stop();
    // Chosen as late as possible, so that play_silently() can come first and the real server is
    // never asked for.
    if (!m_server)
        m_server = &sound_server();
    m_what = what;
    m_name = std::move(name);
    m_playback = m_server->play(std::move(source));
}

/// Closing a long note takes a moment, which the window can't wait for.
void SoundPlayer::stop() {
    m_what = What::Nothing;
    // Assigning a future of std::async waits for the task of the one it replaces. So if two sounds
    // are stopped in quick succession, the second call waits until the first playback is closed.
    if (m_playback)
        m_letting_go =
            std::async(std::launch::async, [old = std::move(m_playback)]() mutable { old.reset(); });
}

void SoundPlayer::tell(const std::string& what) {
    if (!m_tell)
        return;
    log::info(component, "would play {}", what);
    // Runs while m_lock is held, so the callback must not call the player.
    m_tell(what);
}

SoundPlayer& sound_player() {
    static SoundPlayer player;
    return player;
}

} // namespace velmo
