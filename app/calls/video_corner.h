#pragma once
#include "app/ui/drawing.h"

#include <QColor>

namespace velmo {

/// Makes one corner of a tile look round by covering it in the colour behind the tile: by default the top
/// left one; `rotation` turns it for the others. Qt Quick clips to rectangles only, and one drawing over a
/// whole video costs more than four small ones.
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
