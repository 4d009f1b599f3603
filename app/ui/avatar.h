#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// A person or a group as a circle: their photo, or their initials on a colour that belongs to their id.
class Avatar : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    /// The account or conversation, which alone decides the colour.
    Q_PROPERTY(QString identity MEMBER m_identity NOTIFY changed)
    Q_PROPERTY(QString name MEMBER m_name NOTIFY changed)
    /// Null when they have none.
    Q_PROPERTY(QImage photo MEMBER m_photo NOTIFY changed)

public:
    explicit Avatar(QQuickItem* parent = nullptr) : Drawing(40, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QString m_identity;
    QString m_name;
    QImage m_photo;
};

/// The first two letters or digits of a name in upper case, or "?".
QString initials(const QString& name);
/// The colour of an id on the colour wheel, in degrees: the same everywhere and at every start.
int hue_of(const QString& identity);
/// In which their name is written.
QColor colour_of(const QString& identity);

} // namespace velmo
