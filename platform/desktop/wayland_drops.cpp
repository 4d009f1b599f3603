#include "platform/desktop/wayland_drops.h"

#include <QEvent>
#include <QGuiApplication>
#include <qpa/qplatformnativeinterface.h>

#include <wayland-client.h>

namespace velmo {
namespace {

/// After each drop, Qt 6.4 tells the desktop that it has finished. GNOME 43 ends programs that do so before
/// it has told them whether the drop copies or moves, and it doesn't tell them if the window that the drag
/// came from has answered late. But it always says that the drag has left the window. If that is read first,
/// Qt has nothing to finish any more. What was dragged then stays where it was, because nobody has taken it
/// from there.
class Drops : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* receiver, QEvent* event) override {
        if (event->type() != QEvent::Drop || !receiver->isWindowType() || m_delivering)
            return false;
        m_delivering = true;
        QCoreApplication::sendEvent(receiver, event);
        m_delivering = false;
        if (void* desktop =
                QGuiApplication::platformNativeInterface()->nativeResourceForIntegration("wl_display"))
            wl_display_roundtrip(static_cast<wl_display*>(desktop));
        return true;
    }

private:
    bool m_delivering = false;
};

} // namespace

void survive_drops(QGuiApplication& program) { program.installEventFilter(new Drops(&program)); }

} // namespace velmo
