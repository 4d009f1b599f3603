#pragma once
#include <QImage>
#include <QQuickItem>

namespace velmo {

/// Checks that a text has enough contrast in this picture of its window. Names of buttons, and texts on
/// something coloured, may have less.
void expect_readable(const QQuickItem& item, const QImage& picture);

} // namespace velmo
