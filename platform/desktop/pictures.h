#pragma once
#include "core/bytes.h"

#include <QImage>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

/// Pictures from outside. Nobody has checked them: they come from other people, from web pages and from any
/// program. Only some formats are read, and only what leaves the program enough memory.
namespace velmo::pictures {

enum class Format : std::uint8_t { Png, Jpeg, Gif, WebP, Tiff, Bmp, Ico };

/// By the first bytes, whatever the picture's name says. None for everything that isn't read.
std::optional<Format> format_of(ByteView bytes);

/// Such as "image/png".
const char* media_type(Format format);

/// How large the picture is, upright and in full, or none when read() refuses it. Takes no more than some
/// milliseconds.
std::optional<QSize> size_of(ByteView bytes);

/// The picture, upright and no larger than that. Null when it can't be read. Takes up to some seconds: never
/// on the window's thread. One is read at a time in the whole program.
QImage read(ByteView bytes, QSize most);

/// One of the small ones that travel with files: at once, also on the window's thread. Null when it isn't
/// small.
QImage read_small(ByteView bytes);

/// A small JPEG that fits into a square, and tells nothing that the picture doesn't show. Empty when the
/// picture can't be read. As slow as read().
Bytes small_jpeg(ByteView bytes, int side, int quality);

/// A picture as a JPEG that tells nothing that it doesn't show: no comments, and no colour profile. Empty
/// when that fails.
Bytes bare_jpeg(QImage picture, int quality);

/// Whether a picture moves. A very large one stands still: it would keep a processor busy.
bool moves(ByteView bytes);

/// Gives the frames of a GIF or WebP once, no larger than that. False when `take` wants no more.
bool each_frame(ByteView bytes, QSize most,
                const std::function<bool(const QImage&, std::chrono::milliseconds)>& take);

/// A picture that moves, one frame after the other. It keeps no more than one of them.
class Animation {
public:
    struct Frame {
        QImage picture; ///< null when it can't be read
        std::chrono::milliseconds time;
    };

    /// Frames are no larger than that.
    Animation(std::shared_ptr<const Bytes> picture, QSize most);
    ~Animation();

    /// After the last one comes the first.
    Frame next();

private:
    std::shared_ptr<const Bytes> m_picture;
    QSize m_most;
    std::unique_ptr<class Reader> m_reader;
};

} // namespace velmo::pictures
