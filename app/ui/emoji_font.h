#pragma once

class QFont;

namespace velmo {

/// Lets this font, which has pictures for letters, remember how large they are. Qt unpacks a picture each
/// time it is asked for its size, which is three times for every emoji in a text that is laid out.
void remember_sizes(const QFont& emoji);

} // namespace velmo
