#include "app/shell/window_place.h"

#include "app/ui/window.h"

#include <QEvent>
#include <QGuiApplication>
#include <QScreen>
#include <QWindow>

#include <algorithm>
#include <chrono>
#include <utility>

namespace velmo {

namespace {

constexpr QSize usual_size(1000, 680), smallest_size(720, 460);
/// At least this much of a window must be on a display, so that the user can find it.
constexpr QSize visible_corner(120, 60);

std::string name_of(const QScreen& screen) { return screen.name().toStdString(); }

std::vector<Display> all_displays() {
    std::vector<Display> displays{
        {name_of(*QGuiApplication::primaryScreen()), QGuiApplication::primaryScreen()->geometry()}};
    for (const auto* screen : QGuiApplication::screens())
        if (screen != QGuiApplication::primaryScreen())
            displays.push_back({name_of(*screen), screen->geometry()});
    return displays;
}

constexpr auto activation_variable = "XDG_ACTIVATION_TOKEN";

} // namespace

QRect place_for(const std::optional<SavedWindow>& saved, const std::vector<Display>& displays) {
    const auto& first = displays.front().area;
    const QRect in_the_middle(QPoint(first.x() + (first.width() - usual_size.width()) / 2,
                                     first.y() + (first.height() - usual_size.height()) / 2),
                              usual_size);
    if (!saved)
        return in_the_middle;

    const QRect wanted(QPointF(saved->x, saved->y).toPoint(),
                       QSizeF(saved->w, saved->h).toSize().expandedTo(smallest_size));
    const auto held_it = [&](const Display& display) {
        if (saved->display)
            return display.name == *saved->display;
        const auto seen = display.area.intersected(wanted).size();
        return seen.expandedTo(visible_corner) == seen;
    };
    const auto display = std::ranges::find_if(displays, held_it);
    if (display == displays.end())
        return in_the_middle;

    const auto& area = display->area;
    const auto size = wanted.size().boundedTo(area.size());
    return {std::clamp(wanted.x(), area.x(), area.x() + area.width() - size.width()),
            std::clamp(wanted.y(), area.y(), area.y() + area.height() - size.height()), size.width(),
            size.height()};
}

WindowPlace::WindowPlace(QWindow& window, Settings& settings)
    : m_window(window), m_settings(settings), m_area(place_for(settings.prefs().window, all_displays())) {
    window.installEventFilter(this);
    window.setGeometry(m_area);
    if (const auto& saved = settings.prefs().window; saved && saved->maximized)
        window.setWindowStates(Qt::WindowMaximized);

    m_rest.setSingleShot(true);
    m_rest.setInterval(std::chrono::milliseconds(500));
    connect(&m_rest, &QTimer::timeout, this, &WindowPlace::remember);
    const auto wait = [this] {
        // Changes while the window closes aren't made by the user.
        if (m_window.isVisible())
            m_rest.start();
    };
    connect(&window, &QWindow::xChanged, this, wait);
    connect(&window, &QWindow::yChanged, this, wait);
    connect(&window, &QWindow::widthChanged, this, wait);
    connect(&window, &QWindow::heightChanged, this, wait);
    connect(&window, &QWindow::windowStateChanged, this, wait);
    connect(&window, &QWindow::visibleChanged, this, [this](bool visible) {
        if (!visible && m_rest.isActive())
            remember();
    });
}

/// On Wayland, a window takes the size in which it opens as its normal size, even if it opens maximised.
void WindowPlace::prepare_to_open_again() {
    const auto states = m_window.windowStates();
    m_window.setWindowStates(Qt::WindowNoState);
    m_window.resize(m_area.size());
    m_window.setWindowStates(states);
}

/// Lowers the window's top edge if it is above the display. Some window managers put it there when the window
/// is as high as the display.
void WindowPlace::keep_title_bar_in_reach() {
    const int hidden = m_window.screen()->geometry().top() - m_window.frameGeometry().top();
    if (hidden > 0 && m_window.windowStates() == Qt::WindowNoState)
        m_window.setGeometry(m_window.geometry().adjusted(0, hidden, 0, 0));
}

bool WindowPlace::eventFilter(QObject* receiver, QEvent* event) {
    // The window has its title bar by now. Wayland doesn't say where that is.
    if (event->type() == QEvent::Expose && !std::exchange(m_has_been_seen, true) && !is_on_wayland())
        keep_title_bar_in_reach();
    if (event->type() == QEvent::Hide && is_on_wayland())
        prepare_to_open_again();
    return QObject::eventFilter(receiver, event);
}

void WindowPlace::remember() {
    m_rest.stop();
    const auto states = m_window.windowStates();
    // Wayland doesn't say where a window is.
    if (states == Qt::WindowNoState && !is_on_wayland())
        m_area = m_window.geometry();
    else if (states == Qt::WindowNoState)
        m_area.setSize(m_window.size());

    SavedWindow place{.x = qreal(m_area.x()),
                      .y = qreal(m_area.y()),
                      .w = qreal(m_area.width()),
                      .h = qreal(m_area.height()),
                      .maximized = states.testFlag(Qt::WindowMaximized)};
    if (const auto* screen = m_window.screen())
        place.display = name_of(*screen);
    m_settings.change([&](Prefs& prefs) { prefs.window = place; });
}

void bring_forward(QWindow& window, const QByteArray& activation_token) {
    // Qt reads the token from this variable when it asks the desktop to activate the window.
    if (!activation_token.isEmpty())
        qputenv(activation_variable, activation_token);
    // Without a token, Wayland doesn't raise a window, but a newly opened one comes to the front.
    if (is_on_wayland() && !qEnvironmentVariableIsSet(activation_variable) && !window.isActive())
        window.setVisible(false);
    window.setWindowStates(window.windowStates() & ~Qt::WindowMinimized);
    window.setVisible(true); // show() would undo a maximised state
    window.raise();
    window.requestActivate();
}

} // namespace velmo
