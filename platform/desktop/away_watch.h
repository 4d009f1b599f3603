#pragma once
#include <QDBusUnixFileDescriptor>
#include <QObject>
#include <QVariantMap>

namespace velmo {

/// Watches whether the user is away: the screen is locked, or the PC is going to sleep. If the system doesn't
/// tell, the user is never away.
class AwayWatch : public QObject {
    Q_OBJECT

public:
    AwayWatch();

    bool away() const { return m_locked || m_asleep; }

    /// Allows the PC to fall asleep. Call this once everything has been put away after changed(true): until
    /// then velmo delays the sleep, for as long as the system allows, which is five seconds.
    void let_sleep();

Q_SIGNALS:
    /// Emitted with true when either of the two begins, and with false once neither applies any more.
    void changed(bool away);

private Q_SLOTS:
    void take_properties(const QString& interface, const QVariantMap& changed, const QStringList& stale);
    void take_sleep(bool begins);

private:
    void find_session();
    void follow_session(const QString& path);
    void set(bool& cause, bool value);
    void delay_sleep();

    bool m_locked = false;
    bool m_asleep = false;
    bool m_holds_up_sleep = false;
    QDBusUnixFileDescriptor m_delay; ///< as long as it is open, the PC delays its sleep
};

} // namespace velmo
