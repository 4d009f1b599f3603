#pragma once
#include <QObject>
#include <QPointF>
#include <QRectF>
#include <QSizeF>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The magnification of somebody's shared screen in its viewer, and which part of it is visible.
class ScreenZoom : public QObject {
    Q_OBJECT
    QML_ELEMENT
    /// The size of the video in its own pixels; empty until a picture has arrived.
    Q_PROPERTY(QSizeF video MEMBER m_video NOTIFY changed)
    Q_PROPERTY(QSizeF view MEMBER m_view NOTIFY changed)
    /// 1 fits the screen into the view.
    Q_PROPERTY(qreal factor READ factor NOTIFY changed)
    /// The position of the whole screen in the view's coordinates.
    Q_PROPERTY(QRectF place READ place NOTIFY changed)

public:
    enum Step { In, Out, ActualSize, Fit };
    Q_ENUM(Step)

    using QObject::QObject;

    qreal factor() const { return m_factor; }
    QRectF place() const;

    /// The point of the video under `anchor` stays where it is.
    Q_INVOKABLE void zoomTo(qreal factor, QPointF anchor);
    /// Zooms around the middle of the view.
    Q_INVOKABLE void step(velmo::ScreenZoom::Step step);
    Q_INVOKABLE void moveBy(qreal x, qreal y);
    Q_INVOKABLE void reset();

Q_SIGNALS:
    void changed();

private:
    /// The size of a video pixel when the whole video fits into the view.
    qreal fit() const;
    QSizeF size_at(qreal factor) const;
    QPointF within_limits(QPointF shift, qreal factor) const;

    QSizeF m_video;
    QSizeF m_view;
    qreal m_factor = 1;
    QPointF m_shift; ///< the offset between the centres of the screen and the view
};

} // namespace velmo
