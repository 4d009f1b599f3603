#include "platform/desktop/animated_png.h"

#include <QPainter>
#include <QtEndian>

#include <optional>
#include <utility>
#include <zlib.h>

namespace velmo::pictures {
namespace {

constexpr quint32 largest_side = 4096;

template <class T = quint32> T number(QByteArrayView data, qsizetype at) {
    return qFromBigEndian<T>(data.data() + at);
}

struct Chunk {
    QByteArrayView type, data;
    QByteArrayView whole; ///< with its length and checksum
};

/// Takes the next chunk off the rest of a file. Returns nothing if it is cut off.
std::optional<Chunk> next_chunk(QByteArrayView& rest) {
    constexpr qsizetype around_data = 12;
    if (rest.size() < around_data || number(rest, 0) > rest.size() - around_data)
        return std::nullopt;
    const auto whole = rest.first(number(rest, 0) + around_data);
    rest = rest.sliced(whole.size());
    return Chunk{.type = whole.sliced(4, 4), .data = whole.sliced(8).chopped(4), .whole = whole};
}

void add_chunk(QByteArray& png, const QByteArray& type, const QByteArray& data) {
    char length[4], sum[4];
    qToBigEndian(quint32(data.size()), length);
    auto body = type + data;
    qToBigEndian(quint32(crc32(0, reinterpret_cast<const Bytef*>(body.constData()), uInt(body.size()))), sum);
    png.append(length, 4).append(body).append(sum, 4);
}

/// What precedes each frame, in a chunk of the type "fcTL".
struct FrameHeader {
    enum class Afterwards : char { Stays = 0, IsCleared = 1, IsUndone = 2 };

    static constexpr qsizetype length = 26;
    explicit FrameHeader(QByteArrayView data)
        : size(data.sliced(4, 8).toByteArray()), width(number(data, 4)), height(number(data, 8)),
          x(number(data, 12)), y(number(data, 16)), afterwards(Afterwards(data[24])),
          is_blended(data[25] == 1) {
        const int part = number<quint16>(data, 20), parts = number<quint16>(data, 22);
        duration = std::chrono::milliseconds(1000 * part / (parts == 0 ? 100 : parts));
    }

    QByteArray size; ///< width and height, as they are written in the file
    quint32 width, height, x, y;
    std::chrono::milliseconds duration;
    Afterwards afterwards; ///< what becomes of the frame before the next one is painted
    bool is_blended;       ///< Otherwise, its transparent parts replace what is below them.
};

/// The picture so far, over which each frame is painted.
class Canvas {
public:
    Canvas() = default;
    explicit Canvas(QSize size) : m_picture(size, QImage::Format_ARGB32_Premultiplied) {
        m_picture.fill(Qt::transparent);
    }

    bool is_empty() const { return m_picture.isNull(); }
    bool has_room_for(const FrameHeader& frame) const {
        return quint64(frame.x) + frame.width <= quint32(m_picture.width()) &&
               quint64(frame.y) + frame.height <= quint32(m_picture.height());
    }

    /// Returns the picture with this frame, and prepares the canvas for the next one.
    QImage paint(const FrameHeader& frame, const QImage& pixels) {
        const QRect place(int(frame.x), int(frame.y), int(frame.width), int(frame.height));
        const auto before = m_picture;
        QPainter painter(&m_picture);
        painter.setCompositionMode(frame.is_blended ? QPainter::CompositionMode_SourceOver
                                                    : QPainter::CompositionMode_Source);
        painter.drawImage(place.topLeft(), pixels);
        painter.end();
        auto shown = m_picture;
        if (frame.afterwards == FrameHeader::Afterwards::IsUndone) {
            m_picture = before;
        } else if (frame.afterwards == FrameHeader::Afterwards::IsCleared) {
            painter.begin(&m_picture);
            painter.setCompositionMode(QPainter::CompositionMode_Clear);
            painter.fillRect(place, Qt::black);
        }
        return shown;
    }

private:
    QImage m_picture;
};

} // namespace

bool read_animated_png(ByteView picture,
                       const std::function<bool(const QImage&, std::chrono::milliseconds)>& take) {
    const QByteArrayView bytes(picture.data(), std::ssize(picture));
    const auto signature = bytes.first(std::min<qsizetype>(8, bytes.size()));
    // `shared` holds chunks that apply to every frame, such as the palette.
    QByteArray header, shared, pixels;
    std::optional<FrameHeader> frame;
    Canvas canvas;

    // Each frame is turned into a PNG of its own.
    const auto finish_frame = [&] {
        if (!frame || pixels.isEmpty())
            return true;
        if (!canvas.has_room_for(*frame))
            return false;
        QByteArray png = signature.toByteArray();
        add_chunk(png, "IHDR", frame->size + header.mid(8));
        png += shared;
        add_chunk(png, "IDAT", std::exchange(pixels, {}));
        add_chunk(png, "IEND", {});
        const auto image = QImage::fromData(png, "PNG");
        return !image.isNull() && take(canvas.paint(*frame, image), frame->duration);
    };

    auto rest = bytes.sliced(signature.size());
    while (const auto chunk = next_chunk(rest)) {
        const auto& [type, data, whole] = *chunk;
        if (type == "IHDR") {
            if (data.size() != 13 || number(data, 0) > largest_side || number(data, 4) > largest_side)
                return false;
            header = data.toByteArray();
            canvas = Canvas(QSize(int(number(data, 0)), int(number(data, 4))));
        } else if (canvas.is_empty()) {
            return false;
        } else if (type == "fcTL") {
            if (data.size() != FrameHeader::length || !finish_frame())
                return false;
            frame.emplace(data);
        } else if (type == "IDAT") {
            if (frame) // Otherwise the picture is only a still one for programs without animation support.
                pixels += data;
        } else if (type == "fdAT") {
            pixels += data.sliced(std::min<qsizetype>(4, data.size()));
        } else if (type == "PLTE" || type == "tRNS" || type == "gAMA" || type == "sRGB") {
            shared += whole;
        } else if (type == "IEND") {
            return finish_frame();
        }
    }
    return false;
}

} // namespace velmo::pictures
