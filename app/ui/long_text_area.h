#pragma once
#include <QtQml/qqmlregistration.h>

#include <private/qquicktextarea_p.h>

namespace velmo {

/// Qt's TextArea for texts of thousands of lines: each key draws only those in view. (Qt does so for a text
/// that is set as a whole, but not for one that is written.)
class LongTextArea : public QQuickTextArea {
    Q_OBJECT
    QML_ELEMENT

public:
    explicit LongTextArea(QQuickItem* parent = nullptr);

protected:
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;
};

} // namespace velmo
