#pragma once
#include "core/bytes.h"

#include <QImage>

#include <chrono>
#include <functional>

namespace velmo::pictures {

/// Reads an animated PNG and calls `take` for each frame with the complete picture and how long to show it;
/// Qt only reads the first frame. Returns false if the picture is damaged or too large, or if `take` returned
/// false.
bool read_animated_png(ByteView picture,
                       const std::function<bool(const QImage&, std::chrono::milliseconds)>& take);

} // namespace velmo::pictures
