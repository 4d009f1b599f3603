#include "app/script/keystroke.h"

#include <QList>
#include <fmt/format.h>

#include <algorithm>
#include <optional>
#include <span>

namespace velmo {
namespace {

constexpr std::pair<std::string_view, Qt::KeyboardModifier> modifiers[] = {
    {"ctrl", Qt::ControlModifier},
    {"shift", Qt::ShiftModifier},
    {"alt", Qt::AltModifier},
    {"super", Qt::MetaModifier},
};

constexpr std::pair<std::string_view, Qt::Key> keys[] = {
    {"backspace", Qt::Key_Backspace},
    {"delete", Qt::Key_Delete},
    {"down", Qt::Key_Down},
    {"end", Qt::Key_End},
    {"enter", Qt::Key_Return},
    {"escape", Qt::Key_Escape},
    {"f1", Qt::Key_F1},
    {"f2", Qt::Key_F2},
    {"f3", Qt::Key_F3},
    {"f4", Qt::Key_F4},
    {"f5", Qt::Key_F5},
    {"f6", Qt::Key_F6},
    {"f7", Qt::Key_F7},
    {"f8", Qt::Key_F8},
    {"f9", Qt::Key_F9},
    {"f10", Qt::Key_F10},
    {"f11", Qt::Key_F11},
    {"f12", Qt::Key_F12},
    {"home", Qt::Key_Home},
    {"insert", Qt::Key_Insert},
    {"left", Qt::Key_Left},
    {"menu", Qt::Key_Menu},
    {"pagedown", Qt::Key_PageDown},
    {"pageup", Qt::Key_PageUp},
    {"right", Qt::Key_Right},
    {"tab", Qt::Key_Tab},
    {"up", Qt::Key_Up},
};

template <class Value>
std::optional<Value> value_of(std::string_view name,
                              std::span<const std::pair<std::string_view, Value>> table) {
    const auto found = std::ranges::find(table, name, &std::pair<std::string_view, Value>::first);
    return found == table.end() ? std::nullopt : std::optional(found->second);
}

std::optional<Keystroke> plain_keystroke(std::string_view name) {
    if (const auto key = value_of<Qt::Key>(name, keys))
        return Keystroke(*key, {}, {});
    if (name == "space")
        return keystroke_of(' ');
    const auto characters = QString::fromUtf8(name.data(), static_cast<qsizetype>(name.size())).toUcs4();
    return characters.size() == 1 ? std::optional(keystroke_of(characters[0])) : std::nullopt;
}

} // namespace

Keystroke keystroke_of(char32_t character) {
    if (character == '\n')
        return {Qt::Key_Return, Qt::ShiftModifier, "\r"};
    // Qt's key codes are the uppercase characters.
    return {Qt::Key(QChar::toUpper(character)), {}, QString::fromUcs4(&character, 1)};
}

std::expected<Keystroke, std::string> parse_keystroke(std::string_view text) {
    Qt::KeyboardModifiers held;
    auto rest = text;
    while (true) {
        const auto end = rest.find('-');
        const auto modifier = value_of<Qt::KeyboardModifier>(rest.substr(0, end), modifiers);
        if (end == rest.npos || !modifier)
            break;
        held |= *modifier;
        rest.remove_prefix(end + 1);
    }
    auto keystroke = plain_keystroke(rest);
    if (!keystroke)
        return std::unexpected(fmt::format("\"{}\" is no key", text));
    keystroke->modifiers = held;
    if (held & Qt::ShiftModifier) {
        keystroke->text = keystroke->text.toUpper();
        if (keystroke->key == Qt::Key_Tab)
            keystroke->key = Qt::Key_Backtab;
    }
    if (held & ~Qt::ShiftModifier)
        keystroke->text.clear();
    return *keystroke;
}

} // namespace velmo
