#pragma once
#include "platform/sound/own_sounds.h"
#include "platform/sound/sound_server.h"

#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace velmo {

/// A voice note that is being played. Times are in seconds.
struct PlayingNote {
    std::string file;
    double position = 0;
    double length = 0;
    /// There is no device to play it on. This is reported once, and then the note has ended.
    bool failed = false;
};

/// Plays one sound at a time for the whole program and decides which one takes precedence. Can be used from
/// any thread.
class SoundPlayer {
public:
    SoundPlayer() = default;
    /// Plays on a different sound server than the user's.
    explicit SoundPlayer(SoundServer& server) : m_server(&server) {}

    /// Mutes everything from now on while behaving as if sounds were played. `tell` receives a description of
    /// what would be heard or stop.
    void play_silently(std::function<void(const std::string& what)> tell);

    /// Plays a sound once, replacing the current one. Only a Message sound is skipped if anything else is
    /// playing.
    void play(OwnSound sound);
    /// Repeats a sound until stop_ring().
    void ring(OwnSound sound);
    /// Stops only a ringtone.
    void stop_ring();

    /// Plays a voice note from the given position, where the source must begin. Returns false while a call is
    /// ringing.
    bool play_note(std::string file, std::unique_ptr<SoundSource> source, double position, double length);
    /// Stops the current voice note, if there is one.
    void stop_note();
    std::optional<PlayingNote> voice_note();

private:
    enum class What : std::uint8_t { Nothing, Sound, Ring, Note };

    bool is_busy();
    void start(What what, std::string name, std::unique_ptr<SoundSource> source);
    void stop();
    void tell(const std::string& what);

    std::mutex m_lock;
    SoundServer* m_server = nullptr; ///< null before the first sound
    std::function<void(const std::string&)> m_tell;

    What m_what = What::Nothing;
    std::string m_name; ///< the name of the sound, or the file of the note
    double m_offset = 0;
    double m_length = 0;
    std::unique_ptr<Playback> m_playback;
    std::future<void> m_letting_go;
};

/// The player of this program.
SoundPlayer& sound_player();

} // namespace velmo
