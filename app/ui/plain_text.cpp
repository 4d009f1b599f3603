#include "app/ui/plain_text.h"

#include "app/ui/emoji.h"
#include "app/ui/screen_readers.h"

#include <private/qquickaccessibleattached_p.h>
#include <private/qquicktext_p_p.h>
#include <utility>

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

void PlainText::itemChange(ItemChange change, const ItemChangeData& data) {
    QQuickText::itemChange(change, data);
    if (change == ItemVisibleHasChanged && isComponentComplete())
        tell_screen_readers();
}

void PlainText::tell_screen_readers() {
    auto* accessible = QQuickAccessibleAttached::attachedProperties(this);
    if (!accessible)
        return;
    if (!accessible->wasNameExplicitlySet())
        accessible->setNameImplicitly(text());
    // Later, because the text often decides whether it is visible.
    if (accessible->role() == QAccessible::AlertMessage)
        QMetaObject::invokeMethod(this, &PlainText::alert, Qt::QueuedConnection);
}

/// With other numbers, such as the seconds of a countdown, a text isn't read again.
void PlainText::alert() {
    QString words = isVisible() ? text() : QString();
    words.removeIf([](QChar letter) { return !letter.isLetter(); });
    if (std::exchange(m_alerted, words) != words && !words.isEmpty())
        ScreenReaders::tell(this, text());
}

} // namespace velmo
