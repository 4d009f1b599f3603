#include "platform/desktop/gif_writer.h"

#include <algorithm>
#include <gif_lib.h>
#include <vector>

namespace velmo::pictures {
namespace {

constexpr int clear = 255; ///< the index of the transparent colour

struct MapEnd {
    void operator()(ColorMapObject* map) const { GifFreeMapObject(map); }
};
using Colours = std::unique_ptr<ColorMapObject, MapEnd>;

/// Chooses 255 colours for the frame and finds the colour of each pixel.
bool find_colours(const QImage& frame, ColorMapObject& colours, std::vector<GifByteType>& pixels) {
    const auto count = static_cast<std::size_t>(frame.width()) * static_cast<std::size_t>(frame.height());
    std::vector<GifByteType> red(count), green(count), blue(count);
    std::vector<bool> shown(count);
    std::size_t at = 0;
    for (int y = 0; y < frame.height(); ++y)
        for (int x = 0; x < frame.width(); ++x, ++at) {
            const auto pixel = frame.pixel(x, y);
            red[at] = static_cast<GifByteType>(qRed(pixel));
            green[at] = static_cast<GifByteType>(qGreen(pixel));
            blue[at] = static_cast<GifByteType>(qBlue(pixel));
            shown[at] = qAlpha(pixel) >= 128;
        }
    pixels.resize(count);
    int used = clear;
    if (GifQuantizeBuffer(static_cast<unsigned>(frame.width()), static_cast<unsigned>(frame.height()), &used,
                          red.data(), green.data(), blue.data(), pixels.data(), colours.Colors) == GIF_ERROR)
        return false;
    for (at = 0; at < count; ++at)
        if (!shown[at])
            pixels[at] = clear;
    return true;
}

bool begin(GifFileType& gif, QSize size) {
    const GifByteType for_ever[3] = {1, 0, 0};
    return EGifPutScreenDesc(&gif, size.width(), size.height(), 8, 0, nullptr) != GIF_ERROR &&
           EGifPutExtensionLeader(&gif, APPLICATION_EXT_FUNC_CODE) != GIF_ERROR &&
           EGifPutExtensionBlock(&gif, 11, "NETSCAPE2.0") != GIF_ERROR &&
           EGifPutExtensionBlock(&gif, 3, for_ever) != GIF_ERROR &&
           EGifPutExtensionTrailer(&gif) != GIF_ERROR;
}

bool put(GifFileType& gif, const QImage& frame, std::chrono::milliseconds time) {
    const Colours colours(GifMakeMapObject(256, nullptr));
    std::vector<GifByteType> pixels;
    if (!colours || !find_colours(frame, *colours, pixels))
        return false;
    const GraphicsControlBlock control{.DisposalMode = DISPOSE_BACKGROUND,
                                       .UserInputFlag = false,
                                       .DelayTime = std::max(2, static_cast<int>(time.count() / 10)),
                                       .TransparentColor = clear};
    GifByteType extension[4];
    EGifGCBToExtension(&control, extension);
    if (EGifPutExtension(&gif, GRAPHICS_EXT_FUNC_CODE, 4, extension) == GIF_ERROR ||
        EGifPutImageDesc(&gif, 0, 0, frame.width(), frame.height(), false, colours.get()) == GIF_ERROR)
        return false;
    for (int y = 0; y < frame.height(); ++y)
        if (EGifPutLine(&gif, pixels.data() + static_cast<std::ptrdiff_t>(y) * frame.width(),
                        frame.width()) == GIF_ERROR)
            return false;
    return true;
}

} // namespace

GifWriter::GifWriter(QSize size, std::size_t most)
    : m_output(std::make_unique<Output>(Output{.most = most})),
      m_gif(EGifOpen(
          m_output.get(),
          [](GifFileType* file, const GifByteType* data, int length) {
              auto& [bytes, most] = *static_cast<Output*>(file->UserData);
              if (bytes.size() + static_cast<std::size_t>(length) > most)
                  return 0;
              bytes.insert(bytes.end(), data, data + length);
              return length;
          },
          nullptr)) {
    if (!m_gif)
        return;
    EGifSetGifVersion(m_gif, true);
    if (!begin(*m_gif, size))
        EGifCloseFile(std::exchange(m_gif, nullptr), nullptr);
}

GifWriter::~GifWriter() {
    if (m_gif)
        EGifCloseFile(m_gif, nullptr);
}

bool GifWriter::add(const QImage& frame, std::chrono::milliseconds time) {
    if (m_gif && !put(*m_gif, frame.convertToFormat(QImage::Format_ARGB32), time))
        EGifCloseFile(std::exchange(m_gif, nullptr), nullptr);
    ++m_frames;
    return m_gif != nullptr;
}

Bytes GifWriter::finish() {
    auto* gif = std::exchange(m_gif, nullptr);
    return gif && EGifCloseFile(gif, nullptr) == GIF_OK ? std::move(m_output->bytes) : Bytes();
}

} // namespace velmo::pictures
