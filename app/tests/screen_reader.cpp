#include "app/tests/screen_reader.h"

#include <QAccessible>
#include <qpa/qplatformaccessibility.h>
#include <qpa/qplatformintegration.h>

#include <private/qguiapplication_p.h>

namespace velmo {
namespace {

QStringList& all_heard() {
    static QStringList heard;
    return heard;
}

void listen(QAccessibleEvent* event) {
    const bool appears = event->type() == QAccessible::ObjectShow &&
                         event->accessibleInterface()->role() == QAccessible::Notification;
    if (appears || event->type() == QAccessible::Focus)
        all_heard() += event->accessibleInterface()->text(QAccessible::Name);
}

void set_active(bool active) {
    QGuiApplicationPrivate::platformIntegration()->accessibility()->setActive(active);
    QAccessible::installUpdateHandler(active ? listen : nullptr);
}

} // namespace

ScreenReader::ScreenReader() {
    all_heard().clear();
    set_active(true);
}

ScreenReader::~ScreenReader() { set_active(false); }

const QStringList& ScreenReader::heard() const { return all_heard(); }

} // namespace velmo
