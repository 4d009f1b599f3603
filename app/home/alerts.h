#pragma once
#include "app/home/call_alerts.h"

#include <map>

namespace velmo {

/// Tells the user of what arrives while they look elsewhere, by the desktop's notifications, and takes those
/// about messages back once they have seen them in velmo.
class Alerts : public QObject {
    Q_OBJECT

public:
    Alerts(Home& home, Notifications& desktop);

Q_SIGNALS:
    /// A notification of a message for a chat, or for "requests".
    void shown(const QString& place, const QString& title, const QString& body);
    /// One of a file that was saved.
    void saved_file_shown(const QString& chat, const QString& title, const QString& body);
    /// A click on one has led somewhere: the window should come forward. With the token by which the desktop
    /// allows that.
    void followed(const QByteArray& activation_token);

private:
    struct Alert {
        QString place; ///< the chat that a click opens, or "requests"
        QString line;
        bool unread;         ///< something unread has been in the chat since
        std::string message; ///< while it stands in the chat; empty for what isn't a message
    };
    void take(const events::MessageArrived& message);
    void take(const events::FileSaved& file);
    bool is_here(const std::string& message) const;
    bool is_seen(const QString& chat) const;
    bool is_done(Alert& alert) const;
    void take_back_what_is_done();
    void follow(const QString& tag, const QString& action, const QByteArray& activation_token);
    void go_to(const QString& place, const QByteArray& activation_token);
    void show_in_window(const QString& tag);

    Home* m_home;
    Notifications* m_desktop;
    CallAlerts m_calls;
    std::map<QString, Alert> m_alerts; ///< those that stand on the desktop, by their tags
    Alert m_in_window;                 ///< the latest that was shown there
};

} // namespace velmo
