#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// A picture with rounded corners that fills its item. What doesn't fit is cropped equally on both sides.
class Picture : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    /// If this is null, nothing is drawn.
    Q_PROPERTY(QImage image READ image WRITE set_image NOTIFY changed)
    Q_PROPERTY(qreal radius MEMBER m_radius NOTIFY changed)
    /// Fits the whole picture into the item instead, without rounded corners.
    Q_PROPERTY(bool whole MEMBER m_whole NOTIFY changed)

public:
    explicit Picture(QQuickItem* parent = nullptr) : Drawing(40, parent) {}

    const QImage& image() const { return m_image; }
    void set_image(const QImage& image);
    bool is_whole() const { return m_whole; }

protected:
    qreal radius() const { return m_radius; }
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QImage m_image;
    qreal m_radius = 0;
    bool m_whole = false;
};

} // namespace velmo
