#pragma once
#include "app/ui/drawing.h"

#include <QColor>

namespace velmo {

/// One of the icons of app/icons.cmake, in one colour. It has no name for screen readers: what it stands on
/// has one.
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
