#pragma once
#include "app/settings/settings.h"
#include "app/shell/tray.h"

#include <QPointer>
#include <QWindow>

namespace velmo {

/// When the main window can be seen. Closing it leaves velmo in the tray, so that messages still come. There
/// is never a running velmo that nobody can reach: without a tray closing ends it, and while the tray is away
/// the window is there, minimised.
class WindowLife : public QObject {
    Q_OBJECT

public:
    WindowLife(QWindow& window, Tray& tray, const Settings& settings, bool scripted);

    /// Shows the window for the first time: in front, or out of the user's way.
    void begin(bool background);
    /// The token lets it come forward where the desktop asks for one.
    void come_forward(const QByteArray& activation_token);
    /// Out of the tray, while the keyboard stays where it is.
    void come_back();

    bool hides_on_close() const;
    /// What the close button does, apart from ending velmo. That is left to be done when this gives true.
    bool close();

Q_SIGNALS:
    /// The user has closed it, and velmo runs on.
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
    bool m_waits_for_tray = false; ///< to know where to begin
    bool m_hidden = false;
    bool m_misses_tray = false; ///< minimised only because there is none; the panel may start later, or anew
    bool m_quitting = false;
};

} // namespace velmo
