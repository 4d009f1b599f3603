#pragma once
#include "platform/tests/temporary_folder.h"

#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

namespace velmo {

/// Another program, ended with the test.
class ChildProcess {
public:
    ChildProcess(const std::vector<std::string>& command, const std::string& input);
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;
    ~ChildProcess();

private:
    pid_t m_id;
};

/// A screen of this program's own, drawn by the processor, with a window manager on it: only there do windows
/// become active, minimised or maximised. Later windows of this program, and of those that it starts, open
/// there.
class TestScreen {
public:
    TestScreen();

private:
    TemporaryFolder m_folder;
    std::optional<ChildProcess> m_screen;
    std::optional<ChildProcess> m_manager;
};

/// A bus that only this test program knows, with nothing on it, in the place of the session's and of the
/// system's. The first call starts it.
void use_private_session_bus();

/// A real keyring on that bus, whose files last as long as this object.
class TestKeyring {
public:
    enum class State {
        Unlocked,
        Locked,  ///< and nobody can be asked for the password
        Guarded, ///< locked until it asks its user, who knows the password
    };

    TestKeyring();
    void start(State state);
    void stop();
    void forget_everything();

private:
    TemporaryFolder m_home;
    std::optional<ChildProcess> m_daemon;
};

} // namespace velmo
