#pragma once
#include "app/ui/drawing.h"

#include <QColor>

namespace velmo {

/// A single line of text in which search results are highlighted.
class MarkedLine : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString text MEMBER m_text NOTIFY changed)
    Q_PROPERTY(QString query MEMBER m_query NOTIFY changed)
    Q_PROPERTY(QColor color MEMBER m_colour NOTIFY changed)
    Q_PROPERTY(QColor markColor MEMBER m_mark_colour NOTIFY changed)

public:
    explicit MarkedLine(QQuickItem* parent = nullptr);

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QString m_text;
    QString m_query;
    QColor m_colour;
    QColor m_mark_colour;
};

} // namespace velmo
