#pragma once
#include "app/ui/drawing.h"

#include <QColor>

namespace velmo {

/// A face with round ends, for a number or a few words. Unlike a Rectangle's, they are also round where a
/// pixel of the window isn't a whole number of the screen's.
class Pill : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QColor color MEMBER m_color NOTIFY changed)

public:
    explicit Pill(QQuickItem* parent = nullptr) : Drawing(20, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QColor m_color = Qt::white;
};

} // namespace velmo
