#include "app/lock/pin_keys.h"

#include "app/locale/texts.h"

#include <algorithm>

namespace velmo {

QString typed_into_pin(const QString& text, quint32 scan_code) {
    // The keys from 1 to 0, on X11 and Wayland alike.
    constexpr quint32 first = 10, last = 19;
    QString typed = in_ascii_digits(text);
    const bool has_digit = std::ranges::any_of(typed, [](QChar character) { return character.isDigit(); });
    if (has_digit || scan_code < first || scan_code > last)
        return typed;
    return QString::number((scan_code - first + 1) % 10);
}

} // namespace velmo
