#pragma once

class QFont;

namespace velmo {

/// Makes a font that has pictures for letters remember their sizes. Otherwise Qt decompresses a picture each
/// time it needs the size, which is three times for every emoji in a text layout.
void remember_sizes(const QFont& emoji);

} // namespace velmo
