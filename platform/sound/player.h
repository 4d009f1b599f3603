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

/// A voice note on its way through the speakers. Times are in seconds.
struct PlayingNote {
    std::string file;
    double position = 0;
    double length = 0;
    /// There is no device to hear it on. This is said once, and the note is over.
    bool failed = false;
};

/// Plays one sound at a time for the whole program, and decides which one that is. From any thread.
class SoundPlayer {
public:
    SoundPlayer() = default;
    /// Plays on another server than the user's.
    explicit SoundPlayer(SoundServer& server) : m_server(&server) {}

    /// From now on nothing is heard, but everything else happens as if it were. What would be heard, or falls
    /// silent, is told in words.
    void play_silently(std::function<void(const std::string& what)> tell);

    /// Plays it once, in the place of what plays now. Only a message waits for nobody: it is left out while
    /// anything else plays.
    void play(OwnSound sound);
    /// Plays it over and over, until stop_ring().
    void ring(OwnSound sound);
    /// Leaves everything but a ring alone.
    void stop_ring();

    /// Plays a voice note from that position on. The source begins there. False while a call rings.
    bool play_note(std::string file, std::unique_ptr<SoundSource> source, double position, double length);
    /// Ends the note that plays, if one does.
    void stop_note();
    std::optional<PlayingNote> note();

private:
    enum class What : std::uint8_t { Nothing, Sound, Ring, Note };

    bool is_busy();
    void start(What what, std::string name, std::unique_ptr<SoundSource> source);
    void stop();
    void tell(const std::string& what);

    std::mutex m_lock;
    SoundServer* m_server = nullptr; ///< none before the first sound
    std::function<void(const std::string&)> m_tell;

    What m_what = What::Nothing;
    std::string m_name; ///< of the sound, or the file of the note
    double m_offset = 0;
    double m_length = 0;
    std::unique_ptr<Playback> m_playback;
    std::future<void> m_letting_go;
};

/// The program's only one.
SoundPlayer& sound_player();

} // namespace velmo
