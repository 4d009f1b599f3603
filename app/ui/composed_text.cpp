#include "app/ui/composed_text.h"

#include <QElapsedTimer>
#include <QGuiApplication>
#include <QInputMethodEvent>
#include <QQuickWindow>

namespace velmo {
namespace {

/// The text that finish_composing() wrote last, and the time since then.
QString finished;
QElapsedTimer since;

/// Some input methods still deliver text that finish_composing() has already written. It would appear twice,
/// or in the next chat. Once the user starts composing again, nothing is dropped any more.
void drop_repeated(QInputMethodEvent& event) {
    constexpr int moment = 1000;
    const QString& text = event.commitString();
    const bool repeats = !text.isEmpty() && finished.contains(text) && !since.hasExpired(moment);
    if (repeats)
        event.setCommitString({});
    if (repeats || !event.preeditString().isEmpty())
        finished.clear();
}

class Finisher : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject* receiver, QEvent* event) override {
        switch (event->type()) {
        case QEvent::MouseButtonPress:
        case QEvent::TouchBegin:
        case QEvent::FocusAboutToChange:
        case QEvent::Close:
            if (qobject_cast<QQuickWindow*>(receiver))
                finish_composing();
            return false;
        case QEvent::InputMethod:
            drop_repeated(static_cast<QInputMethodEvent&>(*event));
            return false;
        default:
            return false;
        }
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

void finish_composing_in_time() { qApp->installEventFilter(new Finisher(qApp)); }

} // namespace velmo
