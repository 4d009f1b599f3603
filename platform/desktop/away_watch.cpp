#include "platform/desktop/away_watch.h"

#include "platform/desktop/bus_call.h"

#include <QDBusObjectPath>
#include <QDBusVariant>

#include <utility>

namespace velmo {

namespace {

constexpr auto service = "org.freedesktop.login1";
constexpr auto manager = "org.freedesktop.login1.Manager";
constexpr auto manager_path = "/org/freedesktop/login1";
constexpr auto own_session_path = "/org/freedesktop/login1/session/auto";
constexpr auto session = "org.freedesktop.login1.Session";
constexpr auto properties = "org.freedesktop.DBus.Properties";

/// Calls `then` with a property's value. On an error the system doesn't provide it, and nothing is called.
template <class Value, class Then>
void ask(QObject* owner, const QString& path, const char* interface, const char* method,
         const QVariantList& arguments, Then then) {
    auto question = QDBusMessage::createMethodCall(service, path, interface, method);
    question.setArguments(arguments);
    call_on_bus(QDBusConnection::systemBus(), owner, question,
                [then = std::move(then)](const QDBusPendingReply<Value>& answer) {
                    if (answer.isValid())
                        then(answer.value());
                });
}

} // namespace

AwayWatch::AwayWatch() {
    QDBusConnection::systemBus().connect(service, manager_path, manager, "PrepareForSleep", this,
                                         SLOT(take_sleep(bool)));
    delay_sleep();
    find_session();
}

/// "auto" finds the session even if the desktop started the program outside of it, as GNOME and KDE do. But
/// signals only come from the session's own path.
void AwayWatch::find_session() {
    ask<QDBusVariant>(
        this, own_session_path, properties, "Get", {session, "Id"}, [this](const QDBusVariant& id) {
            ask<QDBusObjectPath>(this, manager_path, manager, "GetSession", {id.variant().toString()},
                                 [this](const QDBusObjectPath& path) { follow_session(path.path()); });
        });
}

void AwayWatch::follow_session(const QString& path) {
    QDBusConnection::systemBus().connect(service, path, properties, "PropertiesChanged", this,
                                         SLOT(take_properties(QString, QVariantMap, QStringList)));
    ask<QDBusVariant>(this, path, properties, "Get", {session, "LockedHint"},
                      [this](const QDBusVariant& locked) { set(m_locked, locked.variant().toBool()); });
}

void AwayWatch::take_properties(const QString& interface, const QVariantMap& changed, const QStringList&) {
    if (interface == session && changed.contains("LockedHint"))
        set(m_locked, changed["LockedHint"].toBool());
}

void AwayWatch::take_sleep(bool begins) { set(m_asleep, begins); }

void AwayWatch::set(bool& cause, bool value) {
    const bool before = away();
    cause = value;
    if (away() == before)
        return;
    if (!away())
        delay_sleep();
    Q_EMIT changed(away());
}

void AwayWatch::delay_sleep() {
    m_holds_up_sleep = true;
    ask<QDBusUnixFileDescriptor>(
        this, manager_path, manager, "Inhibit", {"sleep", "velmo", "locks itself", "delay"},
        [this](const QDBusUnixFileDescriptor& delay) {
            if (m_holds_up_sleep) // otherwise everything was put away before the answer came
                m_delay = delay;
        });
}

void AwayWatch::let_sleep() {
    m_holds_up_sleep = false;
    m_delay = {};
}

} // namespace velmo
