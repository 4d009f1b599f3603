#pragma once
#include "platform/tests/desktop_session.h"

#include <optional>

namespace velmo {

/// A sound server that only this program knows. Its speakers are in the air, where its microphone hears them.
class TestSoundServer {
public:
    TestSoundServer();
    ~TestSoundServer();

    void unplug_microphone();
    /// The server goes, with all that plays on it.
    void stop() { m_server.reset(); }

private:
    TemporaryFolder m_folder;
    std::optional<ChildProcess> m_server;
};

/// As on a PC without sound.
void use_no_sound_server();

} // namespace velmo
