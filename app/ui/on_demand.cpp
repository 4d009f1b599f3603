/*
 * Creates the content on the first call of content() and returns that same object afterwards.
 */
#include "app/ui/on_demand.h"

#include "app/ui/window.h"

#include <QQmlContext>
#include <QQmlEngine>

namespace velmo {

QObject* OnDemand::content() {
    if (!m_made) {
        if (!m_component)
            m_component = new QQmlComponent(qmlEngine(this), view_file(m_file), this);
        m_made = m_component->beginCreate(qmlContext(this));
        // Initial properties only work between beginCreate() and completeCreate(), before the
        // bindings are evaluated.
        m_component->setInitialProperties(m_made, m_properties);
        m_made->setParent(parent()); // a dialog finds its window by this item
        m_component->completeCreate();
        Q_EMIT madeChanged();
    }
    return m_made;
}

} // namespace velmo
