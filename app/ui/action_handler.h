#pragma once
#include <QObject>
#include <QtQml/qqmlregistration.h>

class QQuickItem;
class QQuickWindow;

namespace velmo {

/// Handles a keyboard shortcut that works anywhere in a window, whatever has the focus:
///
///     ActionHandler { action: ActionHandler.QuickSwitch; enabled: !busy; onTriggered: switcher.toggle() }
///
/// It works while its parent item is visible, and no menu or dialog is open unless `whenCovered` is set. If
/// there are several handlers for an action, the newest one takes it; if there is none, the focused item gets
/// the key. The table of keys is in action_handler.cpp.
class ActionHandler : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Action action MEMBER m_action REQUIRED)
    Q_PROPERTY(bool enabled MEMBER m_enabled)
    Q_PROPERTY(bool whenCovered MEMBER m_when_covered)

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
        AllTodos,
        AnswerCall
    };
    Q_ENUM(Action)

    explicit ActionHandler(QObject* parent = nullptr);
    ~ActionHandler() override;

    /// Offers an action to the handlers of a window. Returns false if none of them took it.
    static bool run(Action action, const QQuickWindow& window);

Q_SIGNALS:
    void triggered();

private:
    bool can_run(Action action, const QQuickWindow& window) const;

    Action m_action = Quit;
    bool m_enabled = true;
    bool m_when_covered = false;
};

/// Whether an item belongs to a menu or dialog. Those have a layer of their own.
bool is_in_popup(const QQuickItem* item);

/// Makes the keyboard shortcuts work in all windows.
void listen_for_action_keys();

} // namespace velmo
