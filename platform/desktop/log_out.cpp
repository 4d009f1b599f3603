#include "platform/desktop/log_out.h"

#include "platform/desktop/bus_call.h"

#include <QDBusObjectPath>

namespace velmo {
namespace {

constexpr auto service = "org.gnome.SessionManager";
constexpr auto path = "/org/gnome/SessionManager";
constexpr auto client_interface = "org.gnome.SessionManager.ClientPrivate";

} // namespace

LogOut::LogOut() {
    auto request = QDBusMessage::createMethodCall(service, path, service, "RegisterClient");
    request << "velmo" << QString();
    request.setAutoStartService(false); // other desktops don't have it
    call_on_bus(this, request, [this](const QDBusPendingReply<QDBusObjectPath>& client) {
        if (client.isValid())
            listen(client.value().path());
    });
}

void LogOut::listen(const QString& client) {
    m_client = client;
    auto bus = QDBusConnection::sessionBus();
    bus.connect(service, client, client_interface, "QueryEndSession", this, SLOT(agree()));
    bus.connect(service, client, client_interface, "EndSession", this, SIGNAL(begun()));
    bus.connect(service, client, client_interface, "Stop", this, SIGNAL(begun()));
}

/// The desktop first asks every program whether the session may end.
void LogOut::agree() {
    auto answer = QDBusMessage::createMethodCall(service, m_client, client_interface, "EndSessionResponse");
    answer << true << QString();
    QDBusConnection::sessionBus().send(answer);
}

} // namespace velmo
