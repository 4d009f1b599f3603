#pragma once
#include <QObject>
#include <QPointF>
#include <QRectF>
#include <QSizeF>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// How far somebody's shared screen is enlarged in its viewer, and which part of it can be seen.
class ScreenZoom : public QObject {
    Q_OBJECT
    QML_ELEMENT
    /// Of the video, in its own pixels; empty as long as nothing has come.
    Q_PROPERTY(QSizeF video MEMBER m_video NOTIFY changed)
    Q_PROPERTY(QSizeF view MEMBER m_view NOTIFY changed)
    /// 1 fits the screen into the view.
    Q_PROPERTY(qreal factor READ factor NOTIFY changed)
    /// Where the whole screen lies in the view's coordinates.
    Q_PROPERTY(QRectF place READ place NOTIFY changed)

public:
    enum Step { In, Out, ActualSize, Fit };
    Q_ENUM(Step)

    using QObject::QObject;

    qreal factor() const { return m_factor; }
    QRectF place() const;

    /// What is under that point of the view stays there.
    Q_INVOKABLE void zoomTo(qreal factor, QPointF anchor);
    /// Around the middle.
    Q_INVOKABLE void step(velmo::ScreenZoom::Step step);
    Q_INVOKABLE void moveBy(qreal x, qreal y);
    Q_INVOKABLE void reset();

Q_SIGNALS:
    void changed();

private:
    /// How large a pixel of the video is when all of it fits.
    qreal fit() const;
    QSizeF size_at(qreal factor) const;
    QPointF within_limits(QPointF shift, qreal factor) const;

    QSizeF m_video;
    QSizeF m_view;
    qreal m_factor = 1;
    QPointF m_shift; ///< of the screen's middle from that of the view
};

} // namespace velmo
