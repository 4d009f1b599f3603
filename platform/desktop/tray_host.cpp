#include "platform/desktop/tray_host.h"

#include "platform/desktop/bus_call.h"

#include <QDBusVariant>

#include <utility>

namespace velmo {

namespace {

constexpr auto watcher = "org.kde.StatusNotifierWatcher";
constexpr auto path = "/StatusNotifierWatcher";

} // namespace

TrayHost::TrayHost()
    : m_watcher(watcher, QDBusConnection::sessionBus(), QDBusServiceWatcher::WatchForOwnerChange) {
    connect(&m_watcher, &QDBusServiceWatcher::serviceOwnerChanged, this, &TrayHost::ask);
    for (const auto* signal : {"StatusNotifierHostRegistered", "StatusNotifierHostUnregistered"})
        QDBusConnection::sessionBus().connect(watcher, path, watcher, signal, this, SLOT(ask()));
    ask();
}

void TrayHost::ask() {
    auto question = QDBusMessage::createMethodCall(watcher, path, "org.freedesktop.DBus.Properties", "Get");
    question << watcher << "IsStatusNotifierHostRegistered";
    call_on_bus(this, question, [this](const QDBusPendingReply<QDBusVariant>& there) {
        set(there.isValid() && there.value().variant().toBool());
        if (!std::exchange(m_answered, true))
            Q_EMIT answered();
    });
}

void TrayHost::set(bool there) {
    if (std::exchange(m_there, there) != there)
        Q_EMIT changed(there);
}

} // namespace velmo
