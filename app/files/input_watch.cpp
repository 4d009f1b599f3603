#include "app/files/input_watch.h"

#include <QCoreApplication>
#include <QEvent>

namespace velmo {
namespace {

constexpr auto input_is_over = QEvent::User;

} // namespace

InputWatch::InputWatch() { qApp->installEventFilter(this); }

bool InputWatch::eventFilter(QObject* receiver, QEvent* event) {
    switch (event->type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::TouchEnd:
    case QEvent::KeyPress:
        // Reactions to the input happen at once. This event comes right after them, before everything that is
        // already queued.
        if (receiver->isWindowType() && !std::exchange(m_user_acts, true))
            QCoreApplication::postEvent(this, new QEvent(input_is_over), Qt::HighEventPriority);
        return false;
    default:
        return false;
    }
}

bool InputWatch::event(QEvent* event) {
    if (event->type() != input_is_over)
        return QObject::event(event);
    m_user_acts = false;
    return true;
}

} // namespace velmo
