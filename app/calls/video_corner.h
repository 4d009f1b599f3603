#pragma once
#include "app/ui/drawing.h"

#include <QColor>

namespace velmo {

/// Makes a corner of a tile look rounded by painting over it in the background colour: the top left one by
/// default, others by `rotation`. Qt Quick can only clip to rectangles, and one drawing over a whole video
/// costs more than four small ones.
class VideoCorner : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QColor color MEMBER m_color NOTIFY changed)

public:
    explicit VideoCorner(QQuickItem* parent = nullptr) : Drawing(20, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QColor m_color;
};

} // namespace velmo
