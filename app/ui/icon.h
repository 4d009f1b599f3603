#pragma once
#include "app/ui/drawing.h"

#include <QColor>

namespace velmo {

/// An icon from app/icons.cmake in a single colour. It has no name for screen readers, because the control
/// that contains it has one.
class Icon : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString name MEMBER m_name NOTIFY changed)
    Q_PROPERTY(QColor color MEMBER m_colour NOTIFY changed)

public:
    explicit Icon(QQuickItem* parent = nullptr) : Drawing(16, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QString m_name;
    QColor m_colour = Qt::black;
};

} // namespace velmo
