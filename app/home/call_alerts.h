#pragma once
#include "app/home/home.h"
#include "platform/desktop/notifications.h"

namespace velmo {

/// Tells the user of calls while they look elsewhere, and takes their answer from there.
class CallAlerts : public QObject {
    Q_OBJECT

public:
    CallAlerts(Home& home, Notifications& desktop);

    /// Does what a click on a notification asks for. False when it isn't one of a call.
    bool follow(const QString& tag, const QString& action, const QByteArray& activation_token);

Q_SIGNALS:
    /// A click has led into the window: it should come forward.
    void followed(const QByteArray& activation_token);

private:
    void take(const events::CallOffered& call);
    void take(const events::MissedCall& call);
    void show(const Notification& notification, const char* kind, const std::string& id);

    Home* m_home;
    Notifications* m_desktop;
};

} // namespace velmo
