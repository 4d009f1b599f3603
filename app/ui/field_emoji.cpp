#include "app/ui/field_emoji.h"

#include "app/ui/emoji.h"

#include <private/qquicktextinput_p.h>
#include <private/qquicktextinput_p_p.h>

namespace velmo {
namespace {

void draw_emoji(QQuickTextInput* field) {
    auto& inside = *QQuickTextInputPrivate::get(field);
    auto formats = emoji_formats(field->displayText(), field->font());
    // Keep the underline of text that an input method is composing.
    if (!inside.m_textLayout.preeditAreaText().isEmpty())
        formats += inside.m_textLayout.formats();
    if (formats.isEmpty() && inside.m_textLayout.formats().isEmpty())
        return;
    inside.m_textLayout.setFormats(formats);
    inside.updateLayout();
}

} // namespace

FieldEmoji::FieldEmoji() {
    connect(this, &FieldEmoji::changed, this, [this] {
        auto* field = qobject_cast<QQuickTextInput*>(m_field);
        connect(field, &QQuickTextInput::displayTextChanged, this, [field] { draw_emoji(field); });
        draw_emoji(field);
    });
}

} // namespace velmo
