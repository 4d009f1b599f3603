#pragma once
#include "app/home/home.h"
#include "platform/desktop/notifications.h"

namespace velmo {

/// Notifies the user about calls while they look elsewhere, and lets them answer from there.
class CallAlerts : public QObject {
    Q_OBJECT

public:
    CallAlerts(Home& home, Notifications& desktop);

    /// Handles a click on a notification. Returns false if it isn't about a call.
    bool follow(const QString& tag, const QString& action, const QByteArray& activation_token);

Q_SIGNALS:
    /// A click has led into the window, which should come to the front.
    void followed(const QByteArray& activation_token);

private:
    void on(const events::CallOffered& call);
    void on(const events::MissedCall& call);
    void show(const Notification& notification, const char* kind, const std::string& id);

    Home* m_home;
    Notifications* m_desktop;
};

} // namespace velmo
