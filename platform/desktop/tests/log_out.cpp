#include "platform/desktop/log_out.h"

#include "platform/desktop/tests/fake_desktop.h"

#include <QTimer>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <span>
#include <string_view>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <X11/SM/SMlib.h>

namespace velmo {

namespace {

/// A session manager like KDE's. It runs in a process of its own because programs wait for it while they
/// connect. It asks the first program whether the session may end, and ends it when told to.
class OtherSessionManager {
public:
    OtherSessionManager() {
        int count = 0;
        IceListenObj* doors = nullptr;
        EXPECT_TRUE(IceListenForConnections(&count, &doors, 0, nullptr));
        // One of them needs neither a network nor a shared folder.
        const auto door = std::ranges::find_if(std::span(doors, count), [](IceListenObj candidate) {
            return std::string_view(IceGetListenConnectionString(candidate)).starts_with("local/");
        });
        ::setenv("SESSION_MANAGER", IceGetListenConnectionString(*door), 1);
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, m_line.data()), 0);
        m_id = ::fork();
        if (m_id == 0)
            serve(*door);
        IceFreeListenObjs(count, doors);
    }
    ~OtherSessionManager() {
        stop();
        ::close(m_line[0]);
        ::close(m_line[1]);
        ::unsetenv("SESSION_MANAGER");
    }
    OtherSessionManager(const OtherSessionManager&) = delete;
    OtherSessionManager& operator=(const OtherSessionManager&) = delete;

    /// How the program wants to be restarted, once it has agreed to the end.
    std::optional<char> agreement() const {
        char restart = 0;
        return ::recv(m_line[0], &restart, 1, MSG_DONTWAIT) == 1 ? std::optional(restart) : std::nullopt;
    }
    void end_session() const { EXPECT_EQ(::write(m_line[0], "", 1), 1); }
    void stop() {
        if (m_id > 0) {
            ::kill(m_id, SIGKILL);
            ::waitpid(m_id, nullptr, 0);
        }
        m_id = 0;
    }

private:
    [[noreturn]] void serve(IceListenObj door) {
        ::prctl(PR_SET_PDEATHSIG, SIGKILL);
        const auto let_in = [](char*) -> Bool { return True; };
        IceSetHostBasedAuthProc(door, let_in);
        SmsInitialize("velmo", "1", greet, this, let_in, 0, nullptr);
        IceAcceptStatus status{};
        auto* program = IceAcceptConnection(door, &status);
        while (IceProcessMessages(program, nullptr, nullptr) == IceProcessMessagesSuccess) {
        }
        ::_exit(0);
    }

    static Status greet(SmsConn, SmPointer self, unsigned long* wanted, SmsCallbacks* callbacks, char**) {
        *wanted = SmsRegisterClientProcMask | SmsInteractRequestProcMask | SmsInteractDoneProcMask |
                  SmsSaveYourselfRequestProcMask | SmsSaveYourselfP2RequestProcMask |
                  SmsSaveYourselfDoneProcMask | SmsCloseConnectionProcMask | SmsSetPropertiesProcMask |
                  SmsDeletePropertiesProcMask | SmsGetPropertiesProcMask;
        callbacks->register_client.callback = [](SmsConn program, SmPointer, char*) -> Status {
            SmsRegisterClientReply(program, SmsGenerateClientID(program));
            SmsSaveYourself(program, SmSaveBoth, True, SmInteractStyleAny, False);
            return True;
        };
        callbacks->set_properties = {take_properties, self};
        callbacks->save_yourself_done = {take_agreement, self};
        return True;
    }

    static void take_properties(SmsConn, SmPointer self, int count, SmProp** properties) {
        for (const auto* property : std::span(properties, count))
            if (std::string_view(property->name) == SmRestartStyleHint)
                static_cast<OtherSessionManager*>(self)->m_restart =
                    *static_cast<char*>(property->vals->value);
    }

    static void take_agreement(SmsConn program, SmPointer self, Bool) {
        const auto& manager = *static_cast<OtherSessionManager*>(self);
        char order = 0;
        if (::write(manager.m_line[1], &manager.m_restart, 1) == 1 &&
            ::read(manager.m_line[1], &order, 1) == 1)
            SmsDie(program);
    }

    std::array<int, 2> m_line{}; ///< between the test and this process
    pid_t m_id = 0;
    char m_restart = SmRestartIfRunning;
};

} // namespace

TEST(LogOut, AgreesToALogoutOfGnomeAndReportsIt) {
    FakeDesktop desktop;
    FakeSessionManager manager;
    FakeSessionClient client;
    desktop.offer("org.gnome.SessionManager", "/org/gnome/SessionManager", manager);
    desktop.offer("org.gnome.SessionManager", "/org/gnome/SessionManager/Client1", client);
    const LogOut log_out;
    int begun = 0;
    QObject::connect(&log_out, &LogOut::begun, &log_out, [&] { ++begun; });

    // Nothing tells when the program has begun to listen, so it is asked several times.
    QTimer asking;
    QObject::connect(&asking, &QTimer::timeout, &client, [&] { Q_EMIT client.QueryEndSession(0); });
    asking.start(std::chrono::milliseconds(50));
    FakeDesktop::wait_until([&] { return client.agrees; });
    asking.stop();
    EXPECT_EQ(begun, 0);
    Q_EMIT client.EndSession(0);
    FakeDesktop::wait_until([&] { return begun == 1; });
}

TEST(LogOut, ReportsALogoutOfOtherDesktops) {
    const FakeDesktop desktop;
    OtherSessionManager manager;
    const LogOut log_out;
    int begun = 0;
    QObject::connect(&log_out, &LogOut::begun, &log_out, [&] { ++begun; });

    std::optional<char> restart;
    FakeDesktop::wait_until([&] { return restart || (restart = manager.agreement()); });
    EXPECT_EQ(restart, char(SmRestartNever));
    EXPECT_EQ(begun, 0);
    manager.end_session();
    FakeDesktop::wait_until([&] { return begun == 1; });

    manager.stop();
    QCoreApplication::processEvents(); // the program lives on without it
}

} // namespace velmo
