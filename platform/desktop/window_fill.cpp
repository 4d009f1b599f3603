#include "platform/desktop/window_fill.h"

#include <QGuiApplication>
#include <QWindow>

#include <xcb/xcb.h>

namespace velmo {

void fill_until_drawn(QWindow& window, const QColor& colour) {
    // The offscreen platform used by tests and scripts offers this interface too, but without a connection.
    const auto* x11 = qGuiApp->nativeInterface<QNativeInterface::QX11Application>();
    if (!x11 || !x11->connection())
        return;
    const std::uint32_t pixel = colour.rgba();
    xcb_change_window_attributes(x11->connection(), static_cast<xcb_window_t>(window.winId()),
                                 XCB_CW_BACK_PIXEL, &pixel);
}

} // namespace velmo
