#include "app/ui/composed_text.h"

#include <QElapsedTimer>
#include <QGuiApplication>
#include <QInputMethodEvent>
#include <QQuickWindow>

namespace velmo {
namespace {

/// The text that was finished here last, and since when.
QString finished;
QElapsedTimer since;

/// Some input methods hand over what they held all the same. It would be there twice, or in the next chat.
/// Whoever composes anew means what comes then.
void drop_repeated(QInputMethodEvent& event) {
    constexpr int moment = 1000;
    const QString& text = event.commitString();
    const bool repeats = !text.isEmpty() && finished.contains(text) && !since.hasExpired(moment);
    if (repeats)
        event.setCommitString({});
    if (repeats || !event.preeditString().isEmpty())
        finished.clear();
}

class PressListener : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* receiver, QEvent* event) override {
        const bool presses = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::TouchBegin;
        if (presses && qobject_cast<QQuickWindow*>(receiver))
            finish_composing();
        if (event->type() == QEvent::InputMethod)
            drop_repeated(static_cast<QInputMethodEvent&>(*event));
        return false;
    }
};

} // namespace

void finish_composing() {
    auto* field = QGuiApplication::focusObject();
    const QString composed = field ? field->property("preeditText").toString() : QString();
    if (composed.isEmpty())
        return;
    QInputMethodEvent written;
    written.setCommitString(composed);
    QCoreApplication::sendEvent(field, &written);
    finished = composed;
    since.start();
    QGuiApplication::inputMethod()->reset();
}

void finish_composing_by_presses() { qApp->installEventFilter(new PressListener(qApp)); }

} // namespace velmo
