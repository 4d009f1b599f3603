#pragma once
#include <QObject>
#include <QtQml/qqmlregistration.h>

class QQuickItem;
class QQuickWindow;

namespace velmo {

/// Does what the user asks for by a key that works anywhere in a window, whatever has the focus:
///
///     ActionHandler { action: ActionHandler.QuickSwitch; enabled: !busy; onTriggered: switcher.toggle() }
///
/// It works while the item that it stands in can be seen and no menu or dialog lies over it. Of several
/// handlers the latest made takes the action; without any, the key goes on to what has the focus. The table
/// of keys is in action_handler.cpp.
class ActionHandler : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Action action MEMBER m_action REQUIRED)
    Q_PROPERTY(bool enabled MEMBER m_enabled)

public:
    enum Action {
        Quit,
        OpenSettings,
        QuickSwitch,
        FindInChat,
        FindOlder,
        FindNewer,
        Copy,
        ToggleNotes,
        AllTodos
    };
    Q_ENUM(Action)

    explicit ActionHandler(QObject* parent = nullptr);
    ~ActionHandler() override;

    /// Lets the handlers of a window take an action. False when none did.
    static bool run(Action action, const QQuickWindow& window);

Q_SIGNALS:
    void triggered();

private:
    bool can_run(Action action, const QQuickWindow& window) const;

    Action m_action = Quit;
    bool m_enabled = true;
};

/// Whether it belongs to a menu or a dialog: they lie in a layer of their own.
bool is_in_popup(const QQuickItem* item);

/// Makes the keys of the table work in all windows.
void listen_for_action_keys();

} // namespace velmo
