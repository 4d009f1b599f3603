#pragma once
#include "platform/tests/desktop_session.h"

#include <map>
#include <optional>
#include <string>

namespace velmo {

/// A private sound server for this program. Its microphone records whatever its speakers play.
class TestSoundServer {
public:
    TestSoundServer();
    ~TestSoundServer();

    void unplug_microphone();
    void plug_in_microphone(); ///< after unplug_microphone()
    /// Adds a speaker of that name, and a microphone NAME-heard that records it.
    void add_speaker(const std::string& name);
    void remove_speaker(const std::string& name);
    /// Whether a program is using a microphone.
    bool is_recording() const;
    /// Stops the server and everything that plays on it.
    void stop() { m_server.reset(); }

private:
    TemporaryFolder m_folder;
    std::optional<ChildProcess> m_server;
    std::map<std::string, std::string> m_speakers; ///< with the ids of their modules
};

/// Simulates a PC without sound.
void use_no_sound_server();

} // namespace velmo
