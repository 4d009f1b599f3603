#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// A picture that fills its item, with round corners. What doesn't fit is cut off at both ends.
class Picture : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    /// Null: nothing is drawn.
    Q_PROPERTY(QImage image READ image WRITE set_image NOTIFY changed)
    Q_PROPERTY(qreal radius MEMBER m_radius NOTIFY changed)
    /// It fits into its item instead, without round corners.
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
