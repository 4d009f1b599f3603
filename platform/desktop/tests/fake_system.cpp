#include "platform/desktop/tests/fake_system.h"

#include <gtest/gtest.h>

#include <array>
#include <fcntl.h>
#include <poll.h>

namespace velmo {

namespace {

constexpr auto logind = "org.freedesktop.login1";
constexpr auto session_path = "/org/freedesktop/login1/session/_32";
constexpr auto fingerprints = "net.reactivated.Fprint";
constexpr auto reader_path = "/net/reactivated/Fprint/Device/0";

} // namespace

FakeLogind::FakeLogind(FakeDesktop& desktop) : m_desktop(&desktop) {
    desktop.offer(logind, "/org/freedesktop/login1", *this);
    desktop.offer(logind, "/org/freedesktop/login1/session/auto", m_auto);
    desktop.offer(logind, session_path, m_session);
}

void FakeLogind::lock_screen(bool locked) {
    m_session.locked = m_auto.locked = locked;
    m_desktop->tell_change(session_path, "org.freedesktop.login1.Session", {{"LockedHint", locked}});
}

bool FakeLogind::sleep_waits() const {
    pollfd end{.fd = m_delay.number(), .events = 0, .revents = 0};
    return m_delay && ::poll(&end, 1, 0) == 0;
}

QDBusObjectPath FakeLogind::GetSession(const QString& id) const {
    return QDBusObjectPath(id == m_session.id ? session_path : "/");
}

QDBusUnixFileDescriptor FakeLogind::Inhibit(const QString& what, const QString&, const QString&,
                                            const QString& mode) {
    asked += what + ' ' + mode;
    std::array<int, 2> pipe{};
    EXPECT_EQ(::pipe2(pipe.data(), O_CLOEXEC), 0);
    m_delay = Descriptor(pipe[0]);
    QDBusUnixFileDescriptor handle;
    handle.giveFileDescriptor(pipe[1]);
    return handle;
}

QDBusObjectPath FakeFingerprintManager::GetDefaultDevice() const { return QDBusObjectPath(reader_path); }

FakeFingerprints::FakeFingerprints(FakeDesktop& desktop) {
    desktop.offer(fingerprints, "/net/reactivated/Fprint/Manager", m_manager);
    desktop.offer(fingerprints, reader_path, *this);
}

QStringList FakeFingerprints::ListEnrolledFingers(const QString&) const {
    if (fingers.isEmpty())
        sendErrorReply("net.reactivated.Fprint.Error.NoEnrolledPrints", "none");
    return fingers;
}

void FakeFingerprints::Claim(const QString&) {
    before_lending();
    if (lent)
        sendErrorReply("net.reactivated.Fprint.Error.AlreadyInUse", "lent");
    else
        log += "claim ";
}

} // namespace velmo
