#include "app/ui/long_text_area.h"

#include <private/qquicktextedit_p_p.h>

namespace velmo {

LongTextArea::LongTextArea(QQuickItem* parent) : QQuickTextArea(parent) { setFlag(ItemObservesViewport); }

QSGNode* LongTextArea::updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) {
    // Qt would keep the lines that haven't changed, and draw some of them twice.
    delete old;
    QQuickTextEditPrivate::get(this)->textNodeMap.clear();
    return QQuickTextArea::updatePaintNode(nullptr, data);
}

} // namespace velmo
