#pragma once
#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

namespace velmo {

/// Calls a D-Bus service without waiting. The answer arrives later on the owner's thread, unless the owner
/// has been destroyed. Without a bus, the answer is an error.
template <class Then>
void call_on_bus(const QDBusConnection& bus, QObject* owner, const QDBusMessage& message, Then then) {
    const auto call = bus.isConnected() ? bus.asyncCall(message)
                                        : QDBusPendingCall::fromError({QDBusError::Disconnected, "no bus"});
    auto* answer = new QDBusPendingCallWatcher(call, owner);
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, owner, [answer, then = std::move(then)] {
        then(*answer);
        answer->deleteLater();
    });
}

/// The same on the session bus, where the desktop's services are.
template <class Then> void call_on_bus(QObject* owner, const QDBusMessage& message, Then then) {
    call_on_bus(QDBusConnection::sessionBus(), owner, message, std::move(then));
}

} // namespace velmo
