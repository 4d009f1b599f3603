#pragma once
#include <QString>

#include <expected>
#include <string>
#include <string_view>

namespace velmo {

/// One press of a key.
struct Keystroke {
    Qt::Key key;
    Qt::KeyboardModifiers modifiers;
    QString text; ///< what it writes
};

/// The press that writes a character, as on a keyboard that has it.
Keystroke keystroke_of(char32_t character);

/// Reads a press such as "ctrl-k", "shift-tab" or "a": modifiers, and then a key or a character.
std::expected<Keystroke, std::string> parse_keystroke(std::string_view text);

} // namespace velmo
