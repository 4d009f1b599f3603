#pragma once
#include "platform/descriptor.h"
#include "platform/desktop/tests/fake_desktop.h"

#include <QDBusContext>
#include <QDBusObjectPath>
#include <QDBusUnixFileDescriptor>

#include <string>

namespace velmo {

/// The user's session under one of its paths.
class FakeSession : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.login1.Session")
    Q_PROPERTY(QString Id MEMBER id CONSTANT)
    Q_PROPERTY(bool LockedHint MEMBER locked)

public:
    QString id = "2";
    bool locked = false;
};

/// The system service for sessions and sleep.
class FakeLogind : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.login1.Manager")

public:
    explicit FakeLogind(FakeDesktop& desktop);

    void lock_screen(bool locked);
    void sleep(bool begins) { Q_EMIT PrepareForSleep(begins); }
    /// Whether a program is delaying the next sleep.
    bool sleep_waits() const;
    QStringList asked; ///< what programs asked to delay or block, and how

public Q_SLOTS:
    QDBusObjectPath GetSession(const QString& id) const;
    QDBusUnixFileDescriptor Inhibit(const QString& what, const QString& who, const QString& why,
                                    const QString& mode);

Q_SIGNALS:
    void PrepareForSleep(bool begins);

private:
    FakeDesktop* m_desktop;
    FakeSession m_auto; ///< answers calls, but never emits signals
    FakeSession m_session;
    Descriptor m_delay; ///< hangs up once nobody holds the other end
};

class FakeFingerprintManager : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "net.reactivated.Fprint.Manager")

public Q_SLOTS:
    QDBusObjectPath GetDefaultDevice() const;
};

/// A fingerprint reader, and the service that lends it to one program at a time.
class FakeFingerprints : public QObject, protected QDBusContext {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "net.reactivated.Fprint.Device")

public:
    explicit FakeFingerprints(FakeDesktop& desktop);

    std::string log;                           ///< the calls it received
    QStringList fingers{"right-index-finger"}; ///< the enrolled fingers
    bool lent = false;                         ///< to another program
    std::function<void()> before_lending = [] {};

    /// Simulates a finger on the reader.
    void scan(const QString& result, bool done = true) { Q_EMIT VerifyStatus(result, done); }

public Q_SLOTS:
    QStringList ListEnrolledFingers(const QString& user) const;
    void Claim(const QString& user);
    void VerifyStart(const QString& finger) { log += "start-" + finger.toStdString() + ' '; }
    void VerifyStop() { log += "stop "; }
    void Release() { log += "release "; }

Q_SIGNALS:
    void VerifyStatus(const QString& result, bool done);

private:
    FakeFingerprintManager m_manager;
};

} // namespace velmo
