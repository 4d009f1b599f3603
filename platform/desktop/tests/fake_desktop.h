#pragma once
#include "platform/tests/desktop_session.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusContext>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusVariant>
#include <QObject>
#include <QStringList>
#include <QUrl>
#include <QVariantMap>

#include <atomic>
#include <functional>
#include <string>
#include <vector>

namespace velmo {

/// Puts a program on a session bus of its own, with a second connection for the services it talks to.
class FakeDesktop {
public:
    FakeDesktop();
    ~FakeDesktop() { QDBusConnection::disconnectFromBus(m_services.name()); }

    void offer(const char* name, const char* path, QObject& service);
    void withdraw(const char* name, const char* path);
    /// Announces new values for the properties of an offered service.
    void tell_change(const char* path, const char* interface, const QVariantMap& values);
    /// Waits until the program has received what the services sent, without processing it.
    void deliver() const;

    /// Processes events until the condition is true; fails the test after a minute.
    static void wait_until(const std::function<bool()>& condition);

private:
    QDBusConnection m_services;
};

class FakePortal : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.portal.Settings")

public:
    uint scheme = 0;

public Q_SLOTS:
    QDBusVariant Read(const QString& group, const QString& key) const {
        const bool known = group == "org.freedesktop.appearance" && key == "color-scheme";
        return QDBusVariant(QVariant::fromValue(QDBusVariant(known ? QVariant(scheme) : QVariant("?"))));
    }

Q_SIGNALS:
    void SettingChanged(const QString& group, const QString& key, const QDBusVariant& value);
};

class FakeNotifier : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.Notifications")

public:
    QStringList abilities{"body", "actions"};
    std::vector<std::string> log; ///< the calls it received
    uint last_id = 0;
    QString icon;           ///< of the last one, and so are these:
    bool is_silent = false; ///< the desktop plays no sound with it
    bool is_urgent = false; ///< it stays until somebody answers
    std::function<void(const QString& title)> before_answer = [](const QString&) {};

public Q_SLOTS:
    QStringList GetCapabilities() const { return abilities; }
    uint Notify(const QString&, uint replaced, const QString& picture, const QString& title,
                const QString& body, const QStringList& actions, const QVariantMap& hints, int) {
        icon = picture;
        is_silent = hints["suppress-sound"].toBool();
        is_urgent = hints["urgency"].value<uchar>() == 2;
        const uint id = replaced != 0 ? replaced : ++last_id;
        log.push_back(qPrintable(QString("%1: %2, %3 [%4]").arg(id).arg(title, body, actions.join(' '))));
        before_answer(title);
        return id;
    }
    void CloseNotification(uint id) { log.push_back("close " + std::to_string(id)); }

Q_SIGNALS:
    void ActivationToken(uint id, const QString& token);
    void ActionInvoked(uint id, const QString& action);
    void NotificationClosed(uint id, uint reason);
};

class FakeFileManager : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.FileManager1")

public:
    QStringList shown;

public Q_SLOTS:
    void ShowItems(const QStringList& items, const QString&) { shown << items; }
};

/// The desktop's dialogs, whose user answers at once.
class FakeDialogs : public QObject, protected QDBusContext {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.freedesktop.portal.FileChooser")

public:
    QString asked; ///< the last question
    uint outcome = 0;
    QStringList chosen;

public Q_SLOTS:
    QDBusObjectPath OpenFile(const QString&, const QString&, const QVariantMap& options) {
        asked = QString("open %1 %2%3")
                    .arg(options["accept_label"].toString(), options["multiple"].toBool() ? "several" : "one",
                         options["directory"].toBool() ? " folder" : "");
        return answer(options);
    }
    QDBusObjectPath SaveFile(const QString&, const QString&, const QVariantMap& options) {
        asked = QString("save %1 in %2")
                    .arg(options["current_name"].toString(), options["current_folder"].toByteArray().data());
        return answer(options);
    }

private:
    QDBusObjectPath answer(const QVariantMap& options) {
        const QString question =
            QString("/org/freedesktop/portal/desktop/request/%1/%2")
                .arg(message().service().mid(1).replace('.', '_'), options["handle_token"].toString());
        auto response = QDBusMessage::createSignal(question, "org.freedesktop.portal.Request", "Response");
        response << outcome << QVariantMap{{"uris", chosen}};
        connection().send(response); // even before the caller knows the question's name
        return QDBusObjectPath(question);
    }
};

/// The panel that shows tray icons.
class FakeTray : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.kde.StatusNotifierWatcher")
    Q_PROPERTY(bool IsStatusNotifierHostRegistered MEMBER shown)

public:
    bool shown = false;
    std::atomic<int> icons = 0; ///< that programs have added

public Q_SLOTS:
    void RegisterStatusNotifierItem(const QString&) { ++icons; }

Q_SIGNALS:
    void StatusNotifierHostRegistered();
    void StatusNotifierHostUnregistered();
};

/// GNOME's compositor, reduced to its idle monitor.
class FakeIdleMonitor : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.gnome.Mutter.IdleMonitor")

public:
    qulonglong milliseconds = 0;

public Q_SLOTS:
    qulonglong GetIdletime() const { return milliseconds; }
};

/// GNOME's session manager, which knows a single program.
class FakeSessionManager : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.gnome.SessionManager")

public Q_SLOTS:
    QDBusObjectPath RegisterClient(const QString&, const QString&) const {
        return QDBusObjectPath("/org/gnome/SessionManager/Client1");
    }
};

/// What GNOME's session manager has for that program.
class FakeSessionClient : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.gnome.SessionManager.ClientPrivate")

public:
    bool agrees = false; ///< to the end of the session

public Q_SLOTS:
    void EndSessionResponse(bool agreed, const QString&) { agrees = agreed; }

Q_SIGNALS:
    void QueryEndSession(uint flags);
    void EndSession(uint flags);
};

/// The user's preferred programs for addresses.
class FakePrograms : public QObject {
    Q_OBJECT

public:
    FakePrograms();
    ~FakePrograms() override;
    QStringList opened;

public Q_SLOTS:
    void open(const QUrl& url) { opened << url.toString(); }
};

} // namespace velmo
