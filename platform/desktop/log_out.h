#pragma once
#include <QObject>

namespace velmo {

/// Notices that the user logs out of GNOME or shuts the PC down there. GNOME then waits for this program to
/// end. On Wayland that is the only chance to do so in order: once the desktop is gone, Qt ends the program
/// immediately.
class LogOut : public QObject {
    Q_OBJECT

public:
    LogOut();

Q_SIGNALS:
    void begun();

private Q_SLOTS:
    void agree();

private:
    void listen(const QString& client);

    QString m_client; ///< the desktop's object for this program
};

} // namespace velmo
