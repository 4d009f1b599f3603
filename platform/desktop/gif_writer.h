#pragma once
#include "core/bytes.h"

#include <QImage>

#include <chrono>
#include <memory>
#include <optional>

struct GifFileType;

namespace velmo::pictures {

/// Writes an animated GIF that repeats forever. Qt can't write any.
class GifWriter {
public:
    /// All frames have this size. Fails if the GIF would exceed `most` bytes.
    GifWriter(QSize size, std::size_t most);
    ~GifWriter();

    bool add(const QImage& frame, std::chrono::milliseconds time);
    int frames() const { return m_frames; }
    /// Empty if anything went wrong before.
    Bytes finish();

private:
    struct Output {
        Bytes bytes{};
        std::size_t most = 0;
    };
    std::unique_ptr<Output> m_output;
    GifFileType* m_gif = nullptr; ///< null after a failure
    int m_frames = 0;
};

} // namespace velmo::pictures
