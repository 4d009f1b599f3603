#pragma once
#include <QDBusUnixFileDescriptor>
#include <QObject>
#include <QVariantMap>

namespace velmo {

/// Whether the user is away: the desktop's screen is locked, or the PC goes to sleep. Where the system
/// doesn't tell, they never are.
class AwayWatch : public QObject {
    Q_OBJECT

public:
    AwayWatch();

    bool away() const { return m_locked || m_asleep; }

    /// The PC may fall asleep from now on. To be called once everything is put away that came with away():
    /// until then its sleep is held up, for as long as the system allows, which is five seconds.
    void let_sleep();

Q_SIGNALS:
    /// Once for the first of the two, and once when neither is true any more.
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
    QDBusUnixFileDescriptor m_delay; ///< while it is open, the PC waits with falling asleep
};

} // namespace velmo
