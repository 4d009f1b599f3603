#pragma once
#include "core/bytes.h"

#include <QImage>

#include <chrono>
#include <functional>

namespace velmo::pictures {

/// Gives the frames of an animated PNG, each as the whole picture then looks, and how long it stays. Qt reads
/// only the first. False when it is damaged, too large, or `take` wants no more.
bool read_animated_png(ByteView picture,
                       const std::function<bool(const QImage&, std::chrono::milliseconds)>& take);

} // namespace velmo::pictures
