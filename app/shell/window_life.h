#pragma once
#include "app/settings/settings.h"
#include "app/shell/tray.h"

#include <QPointer>
#include <QWindow>

namespace velmo {

/// Decides when the main window is visible. Closing it leaves velmo in the tray, so that messages still
/// arrive. The user can always reach a running velmo: without a tray, closing the window ends the program,
/// and if the tray disappears, the window is shown minimised.
class WindowLife : public QObject {
    Q_OBJECT

public:
    WindowLife(QWindow& window, Tray& tray, const Settings& settings, bool scripted);

    /// Shows the window for the first time, or starts in the tray or minimised if `background` is set.
    void begin(bool background);
    /// Some desktops let the window come forward only with an activation token.
    void come_forward(const QByteArray& activation_token);
    /// Brings the window back from the tray without taking the keyboard focus.
    void come_back();

    bool hides_on_close() const;
    /// Does what the close button does, except ending velmo. Returns true if the caller has to end it.
    bool close();

Q_SIGNALS:
    /// The user has closed the window, and velmo keeps running.
    void hidden();

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void begin_in_background();
    void take_tray();

    QPointer<QWindow> m_window;
    Tray* m_tray;
    const Settings* m_settings;
    bool m_scripted;
    bool m_begun = false;
    bool m_waits_for_tray = false; ///< starts in the background, but doesn't know yet whether there is a tray
    bool m_hidden = false;
    /// Minimised only for lack of a tray; the desktop's panel may start later, or restart.
    bool m_misses_tray = false;
    bool m_quitting = false;
};

} // namespace velmo
