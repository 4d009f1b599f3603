#pragma once
#include <QImage>

namespace velmo {

/// The icon of a program, by the name that it gives for it, or else by the desktop entry that starts it. Null
/// when the desktop has none.
QImage program_icon(const QString& name, const QString& path);

} // namespace velmo
