#pragma once
#include "app/home/call_alerts.h"

#include <map>

namespace velmo {

/// Notifies the user through the desktop about what arrives while they look elsewhere, and removes
/// notifications about messages they have seen in velmo.
class Alerts : public QObject {
    Q_OBJECT

public:
    Alerts(Home& home, Notifications& desktop);

Q_SIGNALS:
    /// A notification of a message for a chat, or for "requests".
    void shown(const QString& place, const QString& title, const QString& body);
    /// A notification of a saved file.
    void saved_file_shown(const QString& chat, const QString& title, const QString& body);
    /// A notification was clicked, so the window should come to the front, using the desktop's token.
    void followed(const QByteArray& activation_token);

private:
    struct Alert {
        QString place; ///< the chat to open on a click, or "requests"
        QString line;
        bool unread;         ///< there has been something unread in the chat since
        std::string message; ///< as long as it is in the chat; empty if it isn't about a message
        std::uint64_t number = 0;
    };
    void on(const events::MessageArrived& message);
    void on(const events::FileSaved& file);
    void make_room();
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
    std::map<QString, Alert> m_alerts; ///< the ones on the desktop, by tag
    std::uint64_t m_count = 0;
    Alert m_in_window; ///< the latest one shown in the window
};

} // namespace velmo
