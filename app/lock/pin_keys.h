#pragma once
#include <QString>

namespace velmo {

/// What a key types into a PIN, with its digits in ASCII. Some keyboards, such as French ones, have the
/// digits above the letters only with Shift. These keys count as digits without it, too.
///
/// The scan code is the one that Qt calls native; 0 if the text doesn't come from a key.
QString typed_into_pin(const QString& text, quint32 scan_code);

} // namespace velmo
