#include "app/ui/tips.h"

#include "app/ui/window.h"

#include <QQmlComponent>
#include <QQmlEngine>

namespace velmo {

void Tips::show(QQuickItem* item, const QString& text) {
    if (text.isEmpty() || item == m_spent)
        return;
    if (!m_bubble) {
        QQmlComponent component(qmlEngine(item), view_file("Tooltip"));
        m_bubble = component.create();
        m_bubble->setParent(this);
    }
    m_bubble->setProperty("parent", QVariant::fromValue(item));
    m_bubble->setProperty("text", text);
    m_bubble->setProperty("visible", true);
}

void Tips::hide(QQuickItem* item) {
    if (m_bubble && m_bubble->property("parent").value<QQuickItem*>() == item)
        m_bubble->setProperty("visible", false);
}

void Tips::spend(QQuickItem* item) {
    hide(item);
    m_spent = item;
}

void Tips::renew(QQuickItem* item) {
    if (m_spent == item)
        m_spent.clear();
}

} // namespace velmo
