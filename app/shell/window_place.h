#pragma once
#include "app/settings/settings.h"

#include <QObject>
#include <QRect>
#include <QTimer>

#include <vector>

class QWindow;

namespace velmo {

/// A screen, with its part of the desktop in logical pixels.
struct Display {
    std::string name;
    QRect area;
};

/// Where the main window opens: where it was, as far as that can still be seen, else in the middle of the
/// first display.
QRect place_for(const std::optional<SavedWindow>& saved, const std::vector<Display>& displays);

/// Brings a window back to where it was, and remembers where it goes.
class WindowPlace : public QObject {
    Q_OBJECT

public:
    /// Places the window, which isn't shown yet. Show it by setVisible(): show() would undo a maximised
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
    QRect m_area;  ///< the last one that wasn't the whole screen
    QTimer m_rest; ///< runs while the window is being moved
    bool m_has_been_seen = false;
};

/// Shows a window in front of the others and gives it the keyboard. The token is what the desktop gave to
/// whoever asks for it; without one, the window may have to open anew.
void bring_forward(QWindow& window, const QByteArray& activation_token);

} // namespace velmo
