#pragma once
#include <QList>
#include <QString>
#include <QTextLayout>

namespace velmo {

/// The emoji in a text, each with the format that it is drawn with. Left to itself, Qt takes a heart for a
/// letter, and cuts a flag or a family in pieces where the emoji's font has no picture for an invisible
/// character. The font is that of the letters.
QList<QTextLayout::FormatRange> emoji_formats(const QString& text, const QFont& font);

} // namespace velmo
