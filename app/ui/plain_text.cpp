#include "app/ui/plain_text.h"

#include "app/ui/emoji.h"

#include <private/qquickaccessibleattached_p.h>
#include <private/qquicktext_p_p.h>

namespace velmo {

void PlainText::set_text(const QString& text) {
    if (text == this->text())
        return;
    const auto formats = emoji_formats(text, font());
    // Measuring emoji is slow. As if it were just being made, the text is laid out only when it has its
    // formats.
    const bool waits = isComponentComplete() && !formats.isEmpty();
    if (waits)
        classBegin();
    setText(text);
    // Qt has no public way to them: it keeps formats for marked-up text only.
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
