#include "app/ui/plain_text.h"

#include "app/ui/emoji.h"

#include <private/qquickaccessibleattached_p.h>
#include <private/qquicktext_p_p.h>

namespace velmo {

void PlainText::set_text(const QString& text) {
    if (text == this->text())
        return;
    const auto formats = emoji_formats(text, font());
    // Measuring emoji is slow, so the text isn't laid out before it has its formats. The item pretends to be
    // still under construction until then.
    const bool waits = isComponentComplete() && !formats.isEmpty();
    if (waits)
        classBegin();
    setText(text);
    // There is no public way to set these, because Qt only uses formats for text with markup.
    QQuickTextPrivate::get(this)->layout.setFormats(formats);
    if (waits)
        componentComplete();
    tell_screen_readers();
    Q_EMIT changed();
}

void PlainText::componentComplete() {
    QQuickText::componentComplete();
    tell_screen_readers();
}

void PlainText::tell_screen_readers() {
    auto* accessible = QQuickAccessibleAttached::attachedProperties(this);
    if (accessible && !accessible->wasNameExplicitlySet())
        accessible->setNameImplicitly(text());
}

} // namespace velmo
