#pragma once
#include "app/settings/settings.h"

#include <QObject>
#include <QRect>
#include <QTimer>

#include <vector>

class QWindow;

namespace velmo {

/// A screen and its area of the desktop, in logical pixels.
struct Display {
    std::string name;
    QRect area;
};

/// Where the main window opens: at its saved place, moved into view if necessary, or in the middle of the
/// first display.
QRect place_for(const std::optional<SavedWindow>& saved, const std::vector<Display>& displays);

/// Restores a window's position and size, and saves them when they change.
class WindowPlace : public QObject {
    Q_OBJECT

public:
    /// Places the window before it is shown. Show it with setVisible(), because show() would undo a maximised
    /// state.
    WindowPlace(QWindow& window, Settings& settings);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void remember();
    void prepare_to_open_again();
    void keep_title_bar_in_reach();

    QWindow& m_window;
    Settings& m_settings;
    QRect m_area;  ///< the last one in the window's normal state
    QTimer m_rest; ///< restarts with every change, and saves when the window has come to rest
    bool m_has_been_seen = false;
};

/// Shows a window in front of the others and gives it the keyboard focus. The desktop gave the token to
/// whoever asks for the window; without one, the window may have to be reopened.
void bring_forward(QWindow& window, const QByteArray& activation_token);

} // namespace velmo
