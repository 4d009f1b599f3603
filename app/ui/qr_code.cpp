#include "app/ui/qr_code.h"

#include <QPainter>
#include <qrencode.h>

#include <memory>

namespace velmo {

namespace {

/// In modules, the small squares of a code. The white space around the item adds to this.
constexpr int margin = 2;

using Symbol = std::unique_ptr<QRcode, decltype(&QRcode_free)>;

/// The smallest code that is still readable when a seventh of it is hidden.
Symbol symbol_of(const QString& text) {
    constexpr int smallest_version = 0;
    constexpr int keep_case = 1;
    const auto bytes = text.toUtf8();
    return {bytes.isEmpty()
                ? nullptr
                : QRcode_encodeString(bytes, smallest_version, QR_ECLEVEL_M, QR_MODE_8, keep_case),
            QRcode_free};
}

} // namespace

QImage QrCode::picture(QSize pixels, qreal pixel_ratio) const {
    QImage picture = transparent_picture(pixels, pixel_ratio);
    const auto symbol = symbol_of(m_text);
    if (!symbol)
        return picture;
    picture.fill(Qt::white);
    picture.setDevicePixelRatio(1);
    QPainter painter(&picture);
    // Modules begin and end at whole pixels, because a blurred code is harder to read.
    const auto edge = [&](int module) {
        return (module + margin) * pixels.width() / (symbol->width + 2 * margin);
    };
    for (int y = 0; y < symbol->width; ++y) {
        for (int x = 0; x < symbol->width; ++x) {
            const bool dark = symbol->data[y * symbol->width + x] & 1;
            if (dark)
                painter.fillRect(QRect(QPoint(edge(x), edge(y)), QPoint(edge(x + 1) - 1, edge(y + 1) - 1)),
                                 Qt::black);
        }
    }
    painter.end();
    picture.setDevicePixelRatio(pixel_ratio);
    return picture;
}

} // namespace velmo
