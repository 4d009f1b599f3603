#include "platform/desktop/log_out.h"

#include "platform/desktop/bus_call.h"

#include <QDBusObjectPath>
#include <QGuiApplication>

#include <cstdlib>

#include <X11/SM/SMlib.h>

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
            listen_to_gnome(client.value().path());
        else if (QGuiApplication::platformName() != "xcb") // there, Qt does it
            listen_to_others();
    });
}

void LogOut::listen_to_gnome(const QString& client) {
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

/// KDE and older desktops have the X11 session management protocol, which needs no X server.
void LogOut::listen_to_others() {
    IceSetIOErrorHandler([](IceConn) {}); // the usual one ends the program when the session manager goes
    SmcCallbacks callbacks{};
    callbacks.save_yourself.callback = [](SmcConn manager, SmPointer, int, Bool, int, Bool) {
        SmcSaveYourselfDone(manager, True); // the user may still cancel
    };
    callbacks.die = {[](SmcConn, SmPointer self) { Q_EMIT static_cast<LogOut*>(self)->begun(); }, this};
    callbacks.save_complete.callback = callbacks.shutdown_cancelled.callback = [](SmcConn, SmPointer) {};
    constexpr auto all =
        SmcSaveYourselfProcMask | SmcDieProcMask | SmcSaveCompleteProcMask | SmcShutdownCancelledProcMask;
    char* id = nullptr;
    auto* manager = SmcOpenConnection(nullptr, nullptr, SmProtoMajor, SmProtoMinor, all, &callbacks, nullptr,
                                      &id, 0, nullptr);
    if (!manager)
        return;
    std::free(id);
    auto* connection = SmcGetIceConnection(manager);
    IceSetShutdownNegotiation(connection, False); // closes at once
    m_connection = {manager, [](SmcConn open) { SmcCloseConnection(open, 0, nullptr); }};

    // The next session doesn't start velmo by itself.
    char never = SmRestartNever;
    SmPropValue value{1, &never};
    std::string name = SmRestartStyleHint, type = SmCARD8;
    SmProp restart{name.data(), type.data(), 1, &value};
    SmProp* properties = &restart;
    SmcSetProperties(manager, 1, &properties);

    m_arrivals.emplace(IceConnectionNumber(connection), QSocketNotifier::Read);
    connect(&*m_arrivals, &QSocketNotifier::activated, this, [this, connection] {
        if (IceProcessMessages(connection, nullptr, nullptr) != IceProcessMessagesSuccess)
            m_arrivals->setEnabled(false); // the session manager has gone
    });
}

} // namespace velmo
