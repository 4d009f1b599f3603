#pragma once
#include <QString>

#include <expected>
#include <string>
#include <string_view>

namespace velmo {

/// A press of a key.
struct Keystroke {
    Qt::Key key;
    Qt::KeyboardModifiers modifiers;
    QString text; ///< the text it produces
};

/// The keystroke for a character, as if the keyboard had a key for it.
Keystroke keystroke_of(char32_t character);

/// Parses a keystroke such as "ctrl-k", "shift-tab" or "a": modifiers followed by a key or a character.
std::expected<Keystroke, std::string> parse_keystroke(std::string_view text);

} // namespace velmo
