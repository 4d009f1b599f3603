#include "app/home/onboarding.h"

namespace velmo {

Onboarding::Onboarding(AppModel& app, QObject* parent) : Errand(parent), m_app(&app) {
    connect(this, &Errand::done, this, [this] { m_app->messenger().start(); });
}

void Onboarding::submit(const QString& name) {
    const QString trimmed = name.trimmed();
    if (trimmed.isEmpty() || busy())
        return;
    run(m_app->messenger().set_name(trimmed.toStdString()), [](const MessengerError& error) {
        return "Couldn't save your name: " + QString::fromStdString(error.message());
    });
}

} // namespace velmo
