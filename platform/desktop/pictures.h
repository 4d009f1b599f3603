#pragma once
#include "core/bytes.h"

#include <QImage>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

/// Reads untrusted pictures: they come from other people, from web pages and from any program. Only some
/// formats are supported, and only pictures that leave the program enough memory.
namespace velmo::pictures {

enum class Format : std::uint8_t { Png, Jpeg, Gif, WebP, Tiff, Bmp, Ico };

/// Recognises the format by the first bytes, whatever the file's name says. Returns nothing for unsupported
/// formats.
std::optional<Format> format_of(ByteView bytes);

/// Such as "image/png".
const char* media_type(Format format);

/// The full size of the upright picture; nothing if read() would refuse it. Takes only a few milliseconds.
std::optional<QSize> size_of(ByteView bytes);

/// The upright picture, scaled down if it exceeds `most`. Null if it can't be read. Can take several seconds,
/// so never call it on the window's thread. Only one picture is read at a time in the whole program.
QImage read(ByteView bytes, QSize most);

/// Reads one of the small pictures that travel with files; fast enough for the window's thread. Null if the
/// picture isn't small.
QImage read_small(ByteView bytes);

/// A small JPEG that fits into a square and contains nothing that the picture doesn't show. Empty if the
/// picture can't be read. As slow as read().
Bytes small_jpeg(ByteView bytes, int side, int quality);

/// Encodes a picture as JPEG without any hidden content, such as comments or a colour profile. Empty on
/// failure.
Bytes bare_jpeg(QImage picture, int quality);

/// Whether a picture is animated. Very large ones count as still, since playing them would keep a processor
/// busy.
bool moves(ByteView bytes);

/// Reads the frames of a GIF or WebP once, scaled down if they exceed `most`. Returns false if `take`
/// returned false.
bool each_frame(ByteView bytes, QSize most,
                const std::function<bool(const QImage&, std::chrono::milliseconds)>& take);

/// Plays an animated picture frame by frame, keeping only one frame in memory.
class Animation {
public:
    struct Frame {
        QImage picture; ///< null if it can't be read
        std::chrono::milliseconds time;
    };

    /// Frames are scaled down if they exceed this size.
    Animation(std::shared_ptr<const Bytes> picture, QSize most);
    ~Animation();

    /// After the last frame it starts again with the first.
    Frame next();

private:
    std::shared_ptr<const Bytes> m_picture;
    QSize m_most;
    std::unique_ptr<class Reader> m_reader;
};

} // namespace velmo::pictures
