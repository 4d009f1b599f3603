#pragma once
#include <QImage>
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// A square item that shows one small picture. It is drawn once at the screen's resolution and kept until it
/// changes. This is cheaper than a tree of rectangles, and looks the same with and without a graphics card.
class Drawing : public QQuickItem {
    Q_OBJECT
    QML_ANONYMOUS
    Q_PROPERTY(qreal size READ side WRITE set_side NOTIFY changed)

public:
    qreal side() const { return implicitWidth(); }
    void set_side(qreal side);

Q_SIGNALS:
    /// Something that the picture shows has changed, so it is redrawn.
    void changed();

protected:
    explicit Drawing(qreal side, QQuickItem* parent = nullptr);

    /// Draws the item at this size in device pixels. Called on the render thread while the window's thread
    /// waits, so it may read all data of the item.
    virtual QImage picture(QSize pixels, qreal pixel_ratio) const = 0;

    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;
    void geometryChange(const QRectF& now, const QRectF& before) override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;

private:
    void redraw();

    bool m_stale = true;
};

/// An empty picture that is painted on in logical pixels.
QImage transparent_picture(QSize pixels, qreal pixel_ratio);

} // namespace velmo
