#pragma once
#include "app/ui/drawing.h"

#include <QColor>

namespace velmo {

/// A dot that shows somebody's presence. It looks as if it were cut out of the surface below it.
class PresenceDot : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(int presence MEMBER m_presence NOTIFY changed)
    /// The colour of the surface around the dot.
    Q_PROPERTY(QColor ring MEMBER m_ring NOTIFY changed)

public:
    enum Presence { None = -1, Online, Idle, DoNotDisturb, Offline };
    Q_ENUM(Presence)

    explicit PresenceDot(QQuickItem* parent = nullptr);

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    int m_presence = Online;
    QColor m_ring = Qt::white;
};

} // namespace velmo
