#pragma once
#include <QObject>
#include <QSocketNotifier>

#include <memory>
#include <optional>

namespace velmo {

/// Notices that the user logs out or shuts the PC down. GNOME and KDE then wait for this program to end. On
/// Wayland that is the only chance to do so in order: once the desktop is gone, Qt ends the program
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
    void listen_to_gnome(const QString& client);
    void listen_to_others();

    QString m_client; ///< GNOME's object for this program
    /// To other session managers. Its type's header defines everyday words like Bool as macros.
    std::shared_ptr<void> m_connection;
    std::optional<QSocketNotifier> m_arrivals;
};

} // namespace velmo
