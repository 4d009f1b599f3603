#include "platform/desktop/new_pictures.h"

#include "platform/desktop/animated_png.h"
#include "platform/desktop/gif_writer.h"
#include "platform/desktop/pictures.h"

#include <QBuffer>
#include <QImageWriter>

#include <algorithm>

namespace velmo::pictures {
namespace {

constexpr std::size_t largest_gif = 32 << 20;
constexpr int most_frames = 1000;
constexpr int longest_side = 4096;

} // namespace

Bytes as_png(ByteView picture, int side) {
    const QImage image = read(picture, {side, side}).convertToFormat(QImage::Format_RGBA8888);
    if (image.isNull())
        return {};
    // Drops the comments and the colour profile of a photo.
    const QImage bare(image.constBits(), image.width(), image.height(), image.bytesPerLine(), image.format());
    QBuffer out;
    out.open(QIODevice::WriteOnly);
    QImageWriter writer(&out, "png");
    writer.setCompression(20);
    return writer.write(bare) ? Bytes(out.data().begin(), out.data().end()) : Bytes();
}

Bytes as_gif(ByteView picture, int side, std::int64_t most_pixels) {
    auto size = size_of(picture).value_or(QSize());
    if (size.isEmpty() || std::max(size.width(), size.height()) > longest_side)
        return {};
    const auto most = std::min<std::int64_t>(most_frames, most_pixels / size.width() / size.height());
    if (std::max(size.width(), size.height()) > side)
        size = size.scaled(side, side, Qt::KeepAspectRatio).expandedTo({1, 1});

    GifWriter gif(size, largest_gif);
    const auto take = [&](const QImage& frame, std::chrono::milliseconds time) {
        return gif.frames() < most &&
               gif.add(frame.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation), time);
    };
    if (format_of(picture) == Format::Png ? !read_animated_png(picture, take)
                                          : !each_frame(picture, size, take))
        return {};
    return gif.frames() > 1 ? gif.finish() : Bytes();
}

} // namespace velmo::pictures
