#pragma once
#include "core/bytes.h"

#include <QImage>

#include <chrono>
#include <memory>
#include <optional>

struct GifFileType;

namespace velmo::pictures {

/// Writes a GIF that moves, and repeats for ever. Qt writes none.
class GifWriter {
public:
    /// Every frame has that size. A GIF of more bytes fails.
    GifWriter(QSize size, std::size_t most);
    ~GifWriter();

    bool add(const QImage& frame, std::chrono::milliseconds time);
    int frames() const { return m_frames; }
    /// Empty when something went wrong on the way.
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
