#include "app/ui/menu_accessibility.h"

#include <private/qaccessiblequickitem_p.h>
#include <private/qquickitem_p.h>

namespace velmo {
namespace {

class MenuEntry : public QAccessibleQuickItem {
public:
    using QAccessibleQuickItem::QAccessibleQuickItem;

    QStringList actionNames() const override {
        return QStringList(pressAction()) + QAccessibleQuickItem::actionNames();
    }
};

/// Qt asks for each class of an object, beginning with the most derived one.
QAccessibleInterface* describe(const QString& class_name, QObject* object) {
    auto* item = class_name == "QQuickMenuItem" ? qobject_cast<QQuickItem*>(object) : nullptr;
    return item && QQuickItemPrivate::get(item)->isAccessible ? new MenuEntry(item) : nullptr;
}

} // namespace

void make_menus_accessible() { QAccessible::installFactory(describe); }

} // namespace velmo
