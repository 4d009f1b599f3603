#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// A text as a QR code, for somebody else's camera: black on white, whatever the colours of the window are.
class QrCode : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    /// Without one nothing is drawn.
    Q_PROPERTY(QString text MEMBER m_text NOTIFY changed)

public:
    explicit QrCode(QQuickItem* parent = nullptr) : Drawing(200, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QString m_text;
};

} // namespace velmo
