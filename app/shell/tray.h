#pragma once
#include "platform/desktop/tray_host.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

#include <memory>
#include <optional>

class QQmlEngine;

namespace velmo {

/// velmo's icon in the desktop's tray. TrayIcon.qml draws it and its menu. In a script run there is no icon,
/// and what it would show is only reported.
class Tray : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the program has it")
    Q_PROPERTY(int unread READ unread NOTIFY changed)
    Q_PROPERTY(bool doNotDisturb READ do_not_disturb NOTIFY changed)
    Q_PROPERTY(bool hasPin READ has_pin NOTIFY changed)
    Q_PROPERTY(bool locked READ locked NOTIFY changed)

public:
    struct State {
        int unread = 0;
        bool do_not_disturb = false;
        bool pin = false;
        bool locked = false;
        bool operator==(const State&) const = default;
    };

    Tray(QQmlEngine& engine, bool scripted);
    ~Tray() override;

    int unread() const { return m_state.unread; }
    bool do_not_disturb() const { return m_state.do_not_disturb; }
    bool has_pin() const { return m_state.pin; }
    bool locked() const { return m_state.locked; }
    void show(const State& state);

    /// Whether the desktop has a tray for the icon. Empty until the desktop has answered; the answer can
    /// change later.
    std::optional<bool> there() const { return m_there; }

Q_SIGNALS:
    void changed();
    void thereChanged();
    // What the user chose on the icon or in its menu.
    void openWanted();
    void doNotDisturbToggled();
    void lockWanted();
    void quitWanted();

private:
    void take_host();

    QQmlEngine* m_engine;
    std::unique_ptr<TrayHost> m_host; ///< none in a script run
    std::unique_ptr<QObject> m_icon;
    std::optional<bool> m_there;
    State m_state;
    bool m_reported = false;
};

} // namespace velmo
