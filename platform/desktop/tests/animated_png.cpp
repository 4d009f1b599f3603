#include "platform/desktop/animated_png.h"

#include <QBuffer>
#include <QDataStream>
#include <QtEndian>
#include <gtest/gtest.h>

namespace velmo::pictures {
namespace {

QByteArray chunk(const char* type, const QByteArray& data) {
    QByteArray bytes;
    QDataStream(&bytes, QIODevice::WriteOnly) << quint32(data.size());
    return bytes + type + data + "????"; // Nobody reads the checksum.
}

/// The content of a PNG's first chunk of this type.
QByteArray content(const QByteArray& png, const char* type) {
    const auto at = png.indexOf(type);
    return png.mid(at + 4, qFromBigEndian<quint32>(png.constData() + at - 4));
}

QByteArray written(QSize size, QColor colour) {
    QImage image(size, QImage::Format_ARGB32);
    image.fill(colour);
    QBuffer out;
    out.open(QIODevice::WriteOnly);
    EXPECT_TRUE(image.save(&out, "PNG"));
    return out.data();
}

struct Frame {
    QRect place;
    QColor colour;
    char afterwards = 0; ///< 1 clears its place, and 2 brings back what was there
    char blending = 0;   ///< 1 if what is below it shines through
};

/// Three by one pixels, with half a second for each frame.
QByteArray animation(const std::vector<Frame>& frames) {
    const auto first = written({3, 1}, Qt::red);
    auto png = first.first(8) + chunk("IHDR", content(first, "IHDR"));
    for (const auto& [place, colour, afterwards, blending] : frames) {
        QByteArray header;
        QDataStream(&header, QIODevice::WriteOnly)
            << quint32(0) << quint32(place.width()) << quint32(place.height()) << quint32(place.x())
            << quint32(place.y()) << quint16(1) << quint16(2) << qint8(afterwards) << qint8(blending);
        png += chunk("fcTL", header) + chunk("fdAT", "1234" + content(written(place.size(), colour), "IDAT"));
    }
    return png + chunk("IEND", {});
}

/// The pixels of each frame: a letter for each colour, and a dot where it is transparent.
std::optional<std::vector<std::string>> frames_of(const QByteArray& png) {
    std::vector<std::string> frames;
    const auto add = [&frames](const QImage& picture, std::chrono::milliseconds time) {
        EXPECT_EQ(time.count(), 500);
        auto& frame = frames.emplace_back();
        for (int x = 0; x < picture.width(); ++x) {
            const auto colour = picture.pixelColor(x, 0);
            frame += colour.alpha() == 0 ? '.' : colour == Qt::red ? 'r' : colour == Qt::blue ? 'b' : '?';
        }
        return true;
    };
    const ByteView bytes(reinterpret_cast<const std::uint8_t*>(png.constData()), std::size_t(png.size()));
    return read_animated_png(bytes, add) ? std::optional(frames) : std::nullopt;
}

TEST(AnimatedPng, PaintsEachFrameOverThePictureSoFar) {
    const QRect all(0, 0, 3, 1), middle(1, 0, 1, 1), last(2, 0, 1, 1);
    const struct {
        const char* what;
        Frame second;
        std::vector<std::string> frames;
    } cases[] = {
        {"stays", {middle, Qt::blue, 0}, {"rrr", "rbr", "rbb"}},
        {"is cleared", {middle, Qt::blue, 1}, {"rrr", "rbr", "r.b"}},
        {"is undone", {middle, Qt::blue, 2}, {"rrr", "rbr", "rrb"}},
        {"replaces", {middle, Qt::transparent, 0, 0}, {"rrr", "r.r", "r.b"}},
        {"shines through", {middle, Qt::transparent, 0, 1}, {"rrr", "rrr", "rrb"}},
    };
    for (const auto& [what, second, frames] : cases)
        EXPECT_EQ(frames_of(animation({{all, Qt::red}, second, {last, Qt::blue}})), frames) << what;
}

TEST(AnimatedPng, RefusesWhatIsDamaged) {
    const auto whole = animation({{{0, 0, 3, 1}, Qt::red}});
    EXPECT_TRUE(frames_of(whole));
    EXPECT_FALSE(frames_of(whole.chopped(1)));
    EXPECT_FALSE(frames_of(whole.first(8)));
    EXPECT_FALSE(frames_of({}));
    EXPECT_FALSE(frames_of(animation({{{1, 0, 3, 1}, Qt::red}}))) << "a frame beyond the picture";
    auto large = whole;
    EXPECT_FALSE(frames_of(large.replace(8 + 8, 4, "\0\0\x10\1"))) << "4097 pixels wide";
}

} // namespace
} // namespace velmo::pictures
