#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// velmo's logo with rounded corners.
class Logo : public Drawing {
    Q_OBJECT
    QML_ELEMENT

public:
    explicit Logo(QQuickItem* parent = nullptr) : Drawing(64, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;
};

/// The logo for the desktop, which shows it in title bars and the list of programs.
QImage logo_picture(QSize pixels);

} // namespace velmo
