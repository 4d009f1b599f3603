#pragma once
#include <QDBusConnection>
#include <QDBusError>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

namespace velmo {

/// Calls a service on that bus without waiting. The answer comes later, on the owner's thread, while the
/// owner lives; without a bus it is an error.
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

/// The same on the user's own bus, where the desktop's services are.
template <class Then> void call_on_bus(QObject* owner, const QDBusMessage& message, Then then) {
    call_on_bus(QDBusConnection::sessionBus(), owner, message, std::move(then));
}

} // namespace velmo
