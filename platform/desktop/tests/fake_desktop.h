#pragma once
#include "platform/tests/desktop_session.h"

#include <QCoreApplication>
#include <QDBusConnection>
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

/// A program on a session bus of its own, with a second connection for the services that it talks to.
class FakeDesktop {
public:
    FakeDesktop();
    ~FakeDesktop() { QDBusConnection::disconnectFromBus(m_services.name()); }

    void offer(const char* name, const char* path, QObject& service);
    void withdraw(const char* name, const char* path);
    /// Says that properties of an offered service have these values now.
    void tell_change(const char* path, const char* interface, const QVariantMap& values);

    /// Lets the program work until that is true; the test fails after five seconds.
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
    std::vector<std::string> log; ///< what it was asked for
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

/// The panel that shows the icons of the tray.
class FakeTray : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.kde.StatusNotifierWatcher")
    Q_PROPERTY(bool IsStatusNotifierHostRegistered MEMBER shown)

public:
    bool shown = false;
    std::atomic<int> icons = 0; ///< that programs have put there

public Q_SLOTS:
    void RegisterStatusNotifierItem(const QString&) { ++icons; }

Q_SIGNALS:
    void StatusNotifierHostRegistered();
    void StatusNotifierHostUnregistered();
};

/// GNOME's compositor, as far as it knows how long nobody has used the PC.
class FakeIdleMonitor : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "org.gnome.Mutter.IdleMonitor")

public:
    qulonglong milliseconds = 0;

public Q_SLOTS:
    qulonglong GetIdletime() const { return milliseconds; }
};

/// The programs that the user has chosen for addresses.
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
