#include "app/ui/focus_watch.h"

#include <QQuickWindow>

namespace velmo {

void FocusWatch::set_area(QQuickItem* area) {
    m_area = area;
    connect(area, &QQuickItem::windowChanged, this, &FocusWatch::follow);
    follow(area->window());
}

void FocusWatch::follow(QQuickWindow* window) {
    if (m_window)
        m_window->disconnect(this);
    m_window = window;
    if (window)
        connect(window, &QQuickWindow::activeFocusItemChanged, this, &FocusWatch::look);
}

void FocusWatch::look() {
    QQuickItem* item = m_window->activeFocusItem();
    // When the focused item disappears, the focus falls back to an item around it.
    if (!item || item->isFocusScope() || item->isAncestorOf(m_area)) {
        QMetaObject::invokeMethod(this, &FocusWatch::check, Qt::QueuedConnection);
        return;
    }
    if (m_holder)
        m_holder->disconnect(this);
    m_held = m_area->isAncestorOf(item) && item->activeFocusOnTab();
    m_holder = m_held ? item : nullptr;
    if (m_holder)
        connect(m_holder, &QQuickItem::visibleChanged, this, &FocusWatch::check, Qt::QueuedConnection);
}

/// Emits lost() if the focused item has disappeared. A button that is only busy will get the focus back.
void FocusWatch::check() {
    if (!m_held || (m_holder && m_holder->window() && m_holder->isVisible()))
        return;
    m_held = false;
    m_holder = nullptr;
    Q_EMIT lost();
}

} // namespace velmo
