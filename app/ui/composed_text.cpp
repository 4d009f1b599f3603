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

/// The composed text that an input method has just cleared, and the time since then.
QString cleared;
QElapsedTimer since_cleared;

QString composed_in(const QObject* field) {
    return field ? field->property("preeditText").toString() : QString();
}

void write(QObject& field, const QString& text) {
    QInputMethodEvent written;
    written.setCommitString(text);
    QCoreApplication::sendEvent(&field, &written);
}

void watch_for_cleared(const QObject* field, const QInputMethodEvent& event) {
    if (!event.commitString().isEmpty() || !event.preeditString().isEmpty()) {
        cleared.clear();
    } else if (const QString composed = composed_in(field); !composed.isEmpty()) {
        cleared = composed;
        since_cleared.start();
    }
}

/// When the user clicks another window, IBus may hear of it first and clear what was being composed.
void restore_cleared() {
    constexpr int moment = 300;
    auto* field = QGuiApplication::focusObject();
    if (field && !cleared.isEmpty() && !since_cleared.hasExpired(moment))
        write(*field, cleared);
    cleared.clear();
}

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
        case QEvent::FocusAboutToChange:
            restore_cleared();
            [[fallthrough]];
        case QEvent::MouseButtonPress:
        case QEvent::TouchBegin:
        case QEvent::Close:
            if (qobject_cast<QQuickWindow*>(receiver))
                finish_composing();
            return false;
        case QEvent::InputMethod:
            drop_repeated(static_cast<QInputMethodEvent&>(*event));
            watch_for_cleared(receiver, static_cast<const QInputMethodEvent&>(*event));
            return false;
        default:
            return false;
        }
    }
};

} // namespace

void finish_composing() {
    auto* field = QGuiApplication::focusObject();
    const QString composed = composed_in(field);
    if (composed.isEmpty())
        return;
    write(*field, composed);
    finished = composed;
    since.start();
    QGuiApplication::inputMethod()->reset();
}

void finish_composing_in_time() { qApp->installEventFilter(new Finisher(qApp)); }

} // namespace velmo
