#pragma once
#include <QList>
#include <QString>
#include <QTextLayout>

namespace velmo {

/// Finds the emoji in a text and returns the formats to draw them with. Without these, Qt treats a heart as a
/// letter, and breaks up a flag or a family if the emoji font has no picture for an invisible character in
/// it. `font` is the font of the letters.
QList<QTextLayout::FormatRange> emoji_formats(const QString& text, const QFont& font);

} // namespace velmo
