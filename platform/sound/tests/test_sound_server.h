#pragma once
#include "platform/tests/desktop_session.h"

#include <map>
#include <optional>
#include <string>

namespace velmo {

/// A sound server that only this program knows. Its speakers are in the air, where its microphone hears them.
class TestSoundServer {
public:
    TestSoundServer();
    ~TestSoundServer();

    void unplug_microphone();
    void plug_in_microphone(); ///< again
    /// A speaker of that name, and a microphone NAME-heard in front of it.
    void add_speaker(const std::string& name);
    void remove_speaker(const std::string& name);
    /// Whether a program listens to a microphone.
    bool is_recording() const;
    /// The server goes, with all that plays on it.
    void stop() { m_server.reset(); }

private:
    TemporaryFolder m_folder;
    std::optional<ChildProcess> m_server;
    std::map<std::string, std::string> m_speakers; ///< with the numbers of their modules
};

/// As on a PC without sound.
void use_no_sound_server();

} // namespace velmo
