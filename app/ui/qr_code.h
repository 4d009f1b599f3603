#pragma once
#include "app/ui/drawing.h"

namespace velmo {

/// Shows a text as a QR code for somebody else's camera. It is always black on white, whatever the colours of
/// the window.
class QrCode : public Drawing {
    Q_OBJECT
    QML_ELEMENT
    /// If this is empty, nothing is drawn.
    Q_PROPERTY(QString text MEMBER m_text NOTIFY changed)

public:
    explicit QrCode(QQuickItem* parent = nullptr) : Drawing(200, parent) {}

protected:
    QImage picture(QSize pixels, qreal pixel_ratio) const override;

private:
    QString m_text;
};

} // namespace velmo
