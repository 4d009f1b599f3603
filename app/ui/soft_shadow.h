#pragma once
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The soft shadow of a menu, dialog or card. It lies below its parent and extends a little beyond it.
class SoftShadow : public QQuickItem {
    Q_OBJECT
    QML_ELEMENT
    /// The radius of the parent's corners.
    Q_PROPERTY(qreal radius MEMBER m_radius NOTIFY changed)

public:
    explicit SoftShadow(QQuickItem* parent = nullptr);

Q_SIGNALS:
    void changed();

protected:
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;

private:
    qreal m_radius = 8;
};

} // namespace velmo
