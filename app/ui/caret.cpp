#include "app/ui/caret.h"

#include <QEvent>
#include <QGuiApplication>
#include <QStyleHints>
#include <QTimer>

namespace velmo {

namespace {

class CaretRest : public QObject {
public:
    explicit CaretRest(QObject* parent)
        : QObject(parent), m_period(QGuiApplication::styleHints()->cursorFlashTime()) {
        m_rest.setSingleShot(true);
        m_rest.setInterval(std::chrono::seconds(10));
        m_rest.callOnTimeout([] { QGuiApplication::styleHints()->setCursorFlashTime(0); });
        m_rest.start();
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        switch (event->type()) {
        case QEvent::KeyPress:
        case QEvent::MouseButtonPress:
        case QEvent::ApplicationActivate:
            QGuiApplication::styleHints()->setCursorFlashTime(m_period);
            m_rest.start();
            break;
        case QEvent::ApplicationDeactivate:
            QGuiApplication::styleHints()->setCursorFlashTime(0);
            break;
        default:
            break;
        }
        return false;
    }

private:
    int m_period;
    QTimer m_rest;
};

} // namespace

void rest_the_caret() { qGuiApp->installEventFilter(new CaretRest(qGuiApp)); }

} // namespace velmo
