#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// The background of a person's tile, in the colours derived from their id.
class TileFace : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString identity MEMBER m_identity NOTIFY changed)
    Q_PROPERTY(qreal radius MEMBER m_radius NOTIFY changed)

public:
    explicit TileFace(QQuickItem* parent = nullptr) : Drawing(40, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QString m_identity;
    qreal m_radius = 0;
};

} // namespace velmo
