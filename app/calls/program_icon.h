#pragma once
#include <QImage>

namespace velmo {

/// The icon of a program, found by the name it provides or by the desktop entry that starts it. Null if the
/// desktop has none.
QImage program_icon(const QString& name, const QString& path);

} // namespace velmo
