#include "platform/desktop/animated_png.h"

#include <QPainter>
#include <QtEndian>

#include <zlib.h>

namespace velmo::pictures {
namespace {

constexpr quint32 largest_side = 4096;

quint32 number(const QByteArray& data, int at) { return qFromBigEndian<quint32>(data.constData() + at); }

void add_chunk(QByteArray& png, const QByteArray& type, const QByteArray& data) {
    char length[4], sum[4];
    qToBigEndian(quint32(data.size()), length);
    auto body = type + data;
    qToBigEndian(quint32(crc32(0, reinterpret_cast<const Bytef*>(body.constData()), uInt(body.size()))), sum);
    png.append(length, 4).append(body).append(sum, 4);
}

} // namespace

bool read_animated_png(ByteView picture,
                       const std::function<bool(const QImage&, std::chrono::milliseconds)>& take) {
    const auto bytes =
        QByteArray::fromRawData(reinterpret_cast<const char*>(picture.data()), std::ssize(picture));
    const auto signature = bytes.first(std::min<qsizetype>(8, bytes.size()));
    // `shared` holds chunks that apply to every frame, such as the palette.
    QByteArray header, shared, control, pixels;
    QImage canvas;

    // Each frame is turned into a PNG of its own and painted over the picture so far.
    auto finish_frame = [&] {
        if (control.isEmpty() || pixels.isEmpty())
            return true;
        quint32 width = number(control, 4), height = number(control, 8), x = number(control, 12),
                y = number(control, 16);
        if (quint64(x) + width > quint32(canvas.width()) || quint64(y) + height > quint32(canvas.height()))
            return false;
        QByteArray png = signature;
        add_chunk(png, "IHDR", control.mid(4, 8) + header.mid(8));
        png += shared;
        add_chunk(png, "IDAT", pixels);
        add_chunk(png, "IEND", {});
        auto frame = QImage::fromData(png, "PNG");
        if (frame.isNull())
            return false;
        const QRect place{int(x), int(y), int(width), int(height)};
        const auto before = canvas;
        {
            QPainter painter(&canvas);
            painter.setCompositionMode(control[25] == 1 ? QPainter::CompositionMode_SourceOver
                                                        : QPainter::CompositionMode_Source);
            painter.drawImage(place.topLeft(), frame);
        }
        int part = qFromBigEndian<quint16>(control.constData() + 20),
            parts = qFromBigEndian<quint16>(control.constData() + 22);
        if (!take(canvas, std::chrono::milliseconds(1000 * part / (parts == 0 ? 100 : parts))))
            return false;
        if (control[24] == 2) {
            canvas = before;
        } else if (control[24] == 1) {
            QPainter painter(&canvas);
            painter.setCompositionMode(QPainter::CompositionMode_Clear);
            painter.fillRect(place, Qt::black);
        }
        pixels.clear();
        return true;
    };

    for (qsizetype at = 8; at + 12 <= bytes.size();) {
        auto length = qsizetype(number(bytes, int(at)));
        auto type = bytes.mid(at + 4, 4);
        if (length > bytes.size() - at - 12)
            return false;
        auto data = bytes.mid(at + 8, length);
        if (type == "IHDR") {
            if (length != 13 || number(data, 0) > largest_side || number(data, 4) > largest_side)
                return false;
            header = data;
            canvas = QImage(int(number(data, 0)), int(number(data, 4)), QImage::Format_ARGB32_Premultiplied);
            canvas.fill(Qt::transparent);
        } else if (canvas.isNull()) {
            return false;
        } else if (type == "fcTL") {
            if (length != 26 || !finish_frame())
                return false;
            control = data;
        } else if (type == "IDAT") {
            if (!control.isEmpty()) // Otherwise the picture is only a still one for programs without
                                    // animation support.
                pixels += data;
        } else if (type == "fdAT") {
            pixels += data.mid(4);
        } else if (type == "PLTE" || type == "tRNS" || type == "gAMA" || type == "sRGB") {
            shared += bytes.mid(at, length + 12);
        } else if (type == "IEND") {
            return finish_frame();
        }
        at += length + 12;
    }
    return false;
}

} // namespace velmo::pictures
