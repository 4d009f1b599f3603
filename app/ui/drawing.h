#pragma once
#include <QImage>
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// A square item that is one small picture: drawn once, at the screen's own resolution, and kept until it
/// changes. Cheaper than a tree of rectangles, and the same with and without a graphics card.
class Drawing : public QQuickItem {
    Q_OBJECT
    QML_ANONYMOUS
    Q_PROPERTY(qreal size READ side WRITE set_side NOTIFY changed)

public:
    qreal side() const { return implicitWidth(); }
    void set_side(qreal side);

Q_SIGNALS:
    /// Something that the picture shows has changed: it is drawn anew.
    void changed();

protected:
    explicit Drawing(qreal side, QQuickItem* parent = nullptr);

    /// Draws the item in a picture of that many device pixels. Called on the thread that draws, while the
    /// window's thread waits: it may read whatever belongs to the item.
    virtual QImage picture(QSize pixels, qreal pixel_ratio) const = 0;

    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;

private:
    void redraw();

    bool m_stale = true;
};

/// An empty picture to draw on, in logical pixels.
QImage transparent_picture(QSize pixels, qreal pixel_ratio);

} // namespace velmo
