#pragma once
#include "app/home/home.h"
#include "platform/desktop/notifications.h"

#include <map>

namespace velmo {

/// Tells the user of what arrives while they look elsewhere, by the desktop's notifications, and takes those
/// back once they have seen it in velmo.
class Alerts : public QObject {
    Q_OBJECT

public:
    Alerts(Home& home, Notifications& desktop);

Q_SIGNALS:
    /// A notification for a chat, or for "requests".
    void shown(const QString& place, const QString& title, const QString& body);
    /// A click on one has led somewhere: the window should come forward. With the token by which the desktop
    /// allows that.
    void followed(const QByteArray& activation_token);

private:
    struct Alert {
        QString place; ///< the chat that a click opens, or "requests"
        QString line;
    };
    void take(const events::MessageArrived& message);
    bool is_seen(const QString& chat) const;
    bool is_done(const QString& place) const;
    void take_back_what_is_done();
    void follow(const QString& tag, const QByteArray& activation_token);
    void show_in_window(const QString& tag);

    Home* m_home;
    Notifications* m_desktop;
    std::map<QString, Alert> m_alerts; ///< by their tags
};

} // namespace velmo
