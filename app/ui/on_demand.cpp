#include "app/ui/on_demand.h"

namespace velmo {

QObject* OnDemand::content() {
    if (!m_made) {
        m_made = m_component->beginCreate(m_component->creationContext());
        m_made->setParent(parent()); // a dialog finds its window by this item
        m_component->completeCreate();
        Q_EMIT madeChanged();
    }
    return m_made;
}

} // namespace velmo
