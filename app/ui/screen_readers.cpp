#include "app/ui/screen_readers.h"

#include <QAccessible>
#include <QQuickItem>
#include <QQuickWindow>
#include <QTimer>

#include <chrono>
#include <private/qquickaccessibleattached_p.h>

namespace velmo {

/// Qt 6.4 can't announce a text. Screen readers also read notifications that appear in the window, so this
/// lets one appear without a picture. They ask for its text a little later, so it stays for a while.
void ScreenReaders::tell(const QQuickItem* where, const QString& text) {
    QQuickWindow* window = where ? where->window() : nullptr;
    if (!QAccessible::isActive() || text.isEmpty() || !window || !window->isActive())
        return;
    auto* notification = new QQuickItem(window->contentItem());
    auto* accessible = qobject_cast<QQuickAccessibleAttached*>(
        qmlAttachedPropertiesObject<QQuickAccessibleAttached>(notification));
    accessible->setRole(QAccessible::Notification);
    accessible->setName(text);
    QAccessibleEvent shown(notification, QAccessible::ObjectShow);
    QAccessible::updateAccessibility(&shown);
    QTimer::singleShot(std::chrono::seconds(30), notification, &QObject::deleteLater);
}

} // namespace velmo
